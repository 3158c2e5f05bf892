-- Whichever way a row is written, its values are stored under the ids of their columns.
create or replace function talvo_mindra.store_values_by_id() returns trigger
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
