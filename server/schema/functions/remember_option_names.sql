-- Rows that name an option instead of holding its id go on meaning it when it gets another name, also when others have had
-- that name since.
create or replace function talvo_mindra.remember_option_names() returns trigger
language plpgsql set search_path = '' as $$
declare
  list text := case when new.property_config ? 'options' then 'options' else 'kept_options' end;
  before jsonb := coalesce(old.property_config -> 'options', old.property_config -> 'kept_options');
begin
  if jsonb_typeof(before) is distinct from 'array'
    or jsonb_typeof(new.property_config -> list) is distinct from 'array' or before = new.property_config -> list then
    return new;
  end if;
  new.property_config := jsonb_set(new.property_config, array[list], coalesce((
    with options as (
      select option, place, option -> 'id' as id, option -> 'name' as name
      from jsonb_array_elements(new.property_config -> list) with ordinality as given (option, place)
    ), earlier as (
      select option -> 'id' as id, jsonb_array_elements(option -> 'earlier_names') as name
      from jsonb_array_elements(before) option where jsonb_typeof(option -> 'earlier_names') = 'array'
    ), known as (
      select id, name from earlier
      union
      select option -> 'id', option -> 'name' from jsonb_array_elements(before) option
        where option -> 'name' not in (select name from earlier)
    ), remembered as (
      -- No row holds a text of this length, and old settings that are too long must stay free to be shortened.
      select place, jsonb_agg(known.name order by known.name #>> '{}') as names
      from options join known using (id)
      where known.name <> options.name and length(known.name #>> '{}') <= 500
      group by place
    )
    select jsonb_agg(case when names is null then option
      else option || jsonb_build_object('earlier_names', names) end order by place)
    from options left join remembered using (place)), '[]'));
  return new;
end
$$;
