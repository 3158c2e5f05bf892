-- After many new pages, as from an import, their entries are made at once, while more come: the next search would
-- otherwise wait for all of them.
create or replace function search.mark_pending() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  added integer;
begin
  insert into search.pending (page_id, owner)
  select id, created_by from changed where type in ('page', 'database', 'database_row');
  get diagnostics added = row_count;
  if tg_op = 'INSERT' and added >= 100 then
    perform jobs.enqueue('search-index', job_key => 'recurring', due => now() + interval '5 seconds');
  end if;
  return null;
end
$$;
