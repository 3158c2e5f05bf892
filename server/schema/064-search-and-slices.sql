-- Large databases are read in slices that follow this index, which is close to the order of the rows on the disk.
drop index talvo_mindra.blocks_database;
create index blocks_database on talvo_mindra.blocks (database_id, updated_at, id) where database_id is not null;
create index blocks_gone on talvo_mindra.blocks (id) where in_trash or archived;

-- What the workspace search looks through: the text of each page in lower case, without its storage format.
create schema search;
grant usage on schema search to authenticated;

create table search.pages (
  id text primary key,
  owner uuid,
  updated_at timestamptz(3) not null,
  -- A Bloom filter of the letter groups in the three texts: most pages are ruled out without reading them.
  signature bytea not null,
  title text not null,
  property_text text not null,
  body text not null
) with (toast_tuple_target = 3000);
alter table search.pages alter signature set storage plain, alter title set storage main;
create index pages_owner on search.pages (owner);
grant select on search.pages to authenticated;
-- A first sieve only: what is found is then read from `blocks`, under the rules of that table.
alter table search.pages enable row level security;
create policy own_or_ownerless on search.pages for select to authenticated
  using (owner = (select auth.uid()) or owner is null);

-- Pages whose entry is out of date. A save only adds a line here; the entry is made later, or before the next search.
create table search.pending (
  id bigint generated always as identity primary key,
  page_id text not null,
  owner uuid
);
create index pending_owner on search.pending (owner, id);
create index pending_page on search.pending (page_id);

create function search.mark_pending() returns trigger
  language plpgsql security definer set search_path = ''
  as $$
begin
  insert into search.pending (page_id, owner)
  select id, created_by from changed where type in ('page', 'database', 'database_row');
  return null;
end
$$;
create trigger search_insert after insert on talvo_mindra.blocks referencing new table as changed
  for each statement execute function search.mark_pending();
create trigger search_update after update on talvo_mindra.blocks referencing new table as changed
  for each statement execute function search.mark_pending();
create trigger search_delete after delete on talvo_mindra.blocks referencing old table as changed
  for each statement execute function search.mark_pending();

insert into search.pending (page_id, owner)
select id, created_by from talvo_mindra.blocks where type in ('page', 'database', 'database_row');
