-- The home database holds what people record and share. Deleting a page that it was moved into takes everything below along,
-- but not the home: it goes back to the top level.
create function talvo_mindra.keep_home() returns trigger
language plpgsql as $$
begin
  if (old.parent_id is null or exists (select from talvo_mindra.blocks where id = old.parent_id))
    and (old.database_id is null or exists (select from talvo_mindra.blocks where id = old.database_id))
  then
    return old;
  end if;
  update talvo_mindra.blocks set parent_id = null, database_id = null where id = old.id;
  return null;
end
$$;
create trigger keep_home before delete on talvo_mindra.blocks
  for each row when (old.type = 'database' and old.properties @> '{"metadata": {"is_talvodocs_home": true}}')
  execute function talvo_mindra.keep_home();
