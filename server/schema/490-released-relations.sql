-- The other side of a relation whose property got another type. When that becomes a relation again, they are one.
alter table talvo_mindra.relations add column released_property_id text;
