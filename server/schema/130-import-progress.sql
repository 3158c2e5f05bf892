-- An import that a restart cut off goes on after the slices that it had stored.
alter table talvo_mindra.imports add column stored_slices integer not null default 0;
