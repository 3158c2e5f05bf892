-- A script may add a property whose id looks like the name of an earlier one.
create or replace function talvo_mindra.take_key_from_others() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  -- No table that is in use has more columns of one name.
  others text[] := array(
    select property_id from talvo_mindra.database_schemas
    where md5(database_id || ' ' || lower(property_name)) = md5(new.database_id || ' ' || lower(new.property_id))
      and property_id <> new.property_id
    order by property_position, property_id limit 100);
begin
  -- An update runs its triggers also when it finds nothing, which takes longer than all the rest.
  if others <> '{}' then
    update talvo_mindra.database_schemas set property_config = property_config
      where database_id = new.database_id and property_id = any(others);
  end if;
  return null;
end
$$;
