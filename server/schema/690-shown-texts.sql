-- Pages are searched by what they show: a line as one text, though a word in it is bold, options by their names, and no
-- addresses of pictures. Texts keep their accents; of those that have any, the entry also holds the plain form. All entries
-- are made anew. These markers belong to nobody's changes, so no search waits for them.
alter table search.pages add column has_accents boolean not null default false;
insert into search.pending (page_id, owner)
select id, '00000000-0000-0000-0000-000000000000' from search.pages;

-- The rows of a database are found by the new name of an option, too. Of a large one, only the latest at once: a save must
-- not wait for this. The others are when they change.
create function search.mark_renamed() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if exists (
    select from jsonb_path_query(old.property_config, 'lax $.options[*]') earlier
      join jsonb_path_query(new.property_config, 'lax $.options[*]') later on later -> 'id' = earlier -> 'id'
    where later -> 'name' <> earlier -> 'name') then
    insert into search.pending (page_id, owner)
    select id, '00000000-0000-0000-0000-000000000000' from talvo_mindra.blocks
    where database_id = new.database_id order by updated_at desc limit 2000;
  end if;
  return null;
end
$$;
create trigger search_renamed after update of property_config on talvo_mindra.database_schemas for each row
  when (old.property_config -> 'options' is distinct from new.property_config -> 'options')
  execute function search.mark_renamed();
