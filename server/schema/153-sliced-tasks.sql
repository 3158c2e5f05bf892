-- Work on many rows that is done a slice to a transaction. Each slice commits together with the progress, so none
-- is done twice or left out, whoever carries on after a restart.
create table jobs.sliced_tasks (
  id uuid primary key default gen_random_uuid(),
  owner uuid not null default auth.uid(),
  details jsonb not null,
  row_ids text[] not null,
  row_count int not null,
  slices_done int not null default 0
);
alter table jobs.sliced_tasks alter row_ids set storage external;
grant select, insert, update, delete on jobs.sliced_tasks to authenticated;
alter table jobs.sliced_tasks enable row level security;
create policy own on jobs.sliced_tasks to authenticated using (owner = (select auth.uid()));
