-- The sidebar of every window lists the pages of an account with all their properties, so a dozen titles of 15 MB held up
-- everybody's saves for 15 seconds. The cells of a database's rows may hold more: those are read a few at a time.
-- What is stored may be compressed; a new list of it is not.
create function sizes.check_summary() returns trigger
language plpgsql set search_path = '' as $$
begin
  -- A page from before this limit can still be changed, though each change adds a line to its history.
  if tg_op = 'INSERT' or pg_column_size(jsonb_build_array(new.properties, new.icon, new.children))
      > pg_column_size(jsonb_build_array(old.properties, old.icon, old.children)) + 1000 then
    raise exception 'The title, icon, cover and description of this page are too long to be stored.';
  end if;
  return null;
end
$$;

create trigger check_size after insert or update on talvo_mindra.blocks for each row
  when (new.type in ('page', 'database')
    and pg_column_size(jsonb_build_array(new.properties, new.icon, new.children)) > 500000)
  execute function sizes.check_summary();

create trigger check_size after insert or update on talvo_mindra.user_settings
  for each row execute function sizes.check_record('1000000');
create trigger check_size after insert or update on talvo_mindra.user_api_keys
  for each row execute function sizes.check_record('100000');
create trigger check_size after insert or update on talvo_mindra.mindras
  for each row execute function sizes.check_record('200000');
create trigger check_size after insert or update on talvo_mindra.comments
  for each row execute function sizes.check_record('100000');
create trigger check_size after insert or update on talvo_mindra.mentions
  for each row execute function sizes.check_record('20000');
create trigger check_size after insert or update on talvo_mindra.imports
  for each row execute function sizes.check_record('200000');
create trigger check_size after insert or update on talvo_mindra.api_keys
  for each row execute function sizes.check_record('20000');
create trigger check_size after insert or update on talvo_mindra.teamspaces
  for each row execute function sizes.check_record('20000');
create trigger check_size after insert or update on talvo_mindra.app_business_metrics
  for each row execute function sizes.check_record('20000');
