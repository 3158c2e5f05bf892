-- Scripts address the values of a row by the names of its columns. They are stored under the columns' ids, as those that
-- people type, or they would be hidden as soon as a column gets another name.
create or replace function talvo_mindra.values_by_id(database_id text, stored jsonb, earlier jsonb) returns jsonb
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
