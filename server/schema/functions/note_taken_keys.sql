-- Notes in a property's settings which keys of its rows only look like its name. Under the access rules it could use no
-- index, and would compare each new column with every other.
create or replace function talvo_mindra.note_taken_keys() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  looked_for text := md5(new.database_id || ' ' || lower(new.property_name));
  taken text[];
begin
  if jsonb_typeof(new.property_config) <> 'object' then
    return new;
  end if;
  taken := array(
    select property_id from (
      select property_id from talvo_mindra.database_schemas
        where md5(database_id || ' ' || lower(property_id)) = looked_for
      union select property_id from talvo_mindra.deleted_properties
        where md5(database_id || ' ' || lower(property_id)) = looked_for
    ) known
    where property_id <> new.property_id
    order by property_id);
  new.property_config := new.property_config - 'taken_keys'
    || case when taken = '{}' then '{}' else jsonb_build_object('taken_keys', taken) end;
  return new;
end
$$;
