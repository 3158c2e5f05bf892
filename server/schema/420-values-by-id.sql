-- Scripts address the values of a row by the names of its columns. They are stored under the columns' ids, as those that
-- people type, or they would be hidden as soon as a column gets another name.
create function talvo_mindra.values_by_id(database_id text, stored jsonb, earlier jsonb) returns jsonb
language plpgsql stable set search_path = '' as $$
declare
  named record;
begin
  -- A recording tells of its file in the same place.
  if stored ? 'audioFilePath' then
    return stored;
  end if;
  for named in
    select distinct on (key) key, property_id as id
    from jsonb_object_keys(stored) key
    join talvo_mindra.database_schemas property
      on property.database_id = values_by_id.database_id and lower(property_name) = lower(key)
    where property_id <> key
      and (property_type <> 'title' or property_id = 'title')
      and not coalesce(property_config -> 'taken_keys' ? key, false)
      -- What the row says of itself as a page.
      and key <> all('{title,content,icon,cover,metadata,is_favorite,is_locked,position,schema,columns,synced_from,_uiState,description}')
    order by key, property_position, property_id
  loop
    -- Of two values the one that was written last counts.
    if not stored ? named.id or (earlier is not null and stored -> named.key is distinct from earlier -> named.key) then
      stored := stored - named.key || jsonb_build_object(named.id, stored -> named.key);
    end if;
  end loop;
  return stored;
end
$$;
-- It would tell anybody the columns of any database.
revoke execute on function talvo_mindra.values_by_id from authenticated, service_role;

create function talvo_mindra.store_values_by_id() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  keys text;
  found jsonb;
begin
  if tg_op = 'INSERT' then
    -- Many rows that come together mostly have the same columns. The setting lasts as long as the transaction.
    keys := new.database_id || array(select jsonb_object_keys(new.properties))::text;
    if keys is distinct from current_setting('access.known_keys', true) then
      found := talvo_mindra.values_by_id(new.database_id, new.properties, null);
      if found = new.properties then
        perform set_config('access.known_keys', keys, true);
      end if;
      new.properties := found;
    end if;
  -- An edited value mostly stands under an id that the row has already, and needs no looking up.
  elsif exists (select from jsonb_object_keys(new.properties) key where not old.properties ? key) then
    new.properties := talvo_mindra.values_by_id(new.database_id, new.properties, old.properties);
  end if;
  return new;
end
$$;
create trigger store_new_values_by_id before insert on talvo_mindra.blocks for each row
  when (new.type = 'database_row' and new.database_id is not null and new.properties is not null)
  execute function talvo_mindra.store_values_by_id();
create trigger store_values_by_id before update on talvo_mindra.blocks for each row
  when (new.type = 'database_row' and new.database_id is not null and new.properties is distinct from old.properties)
  execute function talvo_mindra.store_values_by_id();

-- What was stored by name until now. No row counts as edited by this.
alter table talvo_mindra.blocks disable trigger user;
update talvo_mindra.blocks row
  set properties = talvo_mindra.values_by_id(row.database_id, row.properties, null)
  where type = 'database_row' and exists (
    select from jsonb_object_keys(row.properties) key
    join talvo_mindra.database_schemas property
      on property.database_id = row.database_id and lower(property_name) = lower(key) and property_id <> key);
alter table talvo_mindra.blocks enable trigger user,
  enable always trigger announce_delete, enable always trigger search_delete;
