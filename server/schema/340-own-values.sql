-- Rows keep the values of a deleted column under its id. A later column whose name looks like that id, such as "Status",
-- must not show them, nor those of another column. Rows that were written by name stay readable by that name.
create table talvo_mindra.deleted_properties (
  database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  property_id text not null,
  primary key (database_id, property_id)
);
alter table talvo_mindra.deleted_properties enable row level security;
create policy with_database on talvo_mindra.deleted_properties to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = deleted_properties.database_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = deleted_properties.database_id));

create function talvo_mindra.remember_deleted_property() returns trigger
language plpgsql set search_path = '' as $$
begin
  -- The properties of a deleted database go with it.
  insert into talvo_mindra.deleted_properties (database_id, property_id)
    select id, old.property_id from talvo_mindra.blocks where id = old.database_id
    on conflict do nothing;
  return null;
end
$$;
create trigger remember_deleted after delete on talvo_mindra.database_schemas
  for each row execute function talvo_mindra.remember_deleted_property();

-- Notes in a property's settings which keys of its rows only look like its name.
create function talvo_mindra.note_taken_keys() returns trigger
language plpgsql set search_path = '' as $$
declare
  taken text[];
begin
  if jsonb_typeof(new.property_config) <> 'object' then
    return new;
  end if;
  taken := array(
    select property_id from (
      select property_id from talvo_mindra.database_schemas where database_id = new.database_id
      union select property_id from talvo_mindra.deleted_properties where database_id = new.database_id
    ) known
    where lower(property_id) = lower(new.property_name) and property_id <> new.property_id
    order by property_id);
  new.property_config := new.property_config - 'taken_keys'
    || case when taken = '{}' then '{}' else jsonb_build_object('taken_keys', taken) end;
  return new;
end
$$;
create trigger note_taken_keys before insert or update on talvo_mindra.database_schemas
  for each row execute function talvo_mindra.note_taken_keys();

-- A script may add a property whose id looks like the name of an earlier one.
create function talvo_mindra.take_key_from_others() returns trigger
language plpgsql set search_path = '' as $$
begin
  update talvo_mindra.database_schemas set property_config = property_config
    where database_id = new.database_id and property_id <> new.property_id
      and lower(property_name) = lower(new.property_id);
  return null;
end
$$;
create trigger take_key_from_others after insert on talvo_mindra.database_schemas
  for each row execute function talvo_mindra.take_key_from_others();

-- Until now nothing said which properties were deleted, except for those that every database or task list starts with.
insert into talvo_mindra.deleted_properties (database_id, property_id)
  select database.id, first_id
  from talvo_mindra.blocks database, unnest(case
    when properties #>> '{metadata,is_tasks_template}' = 'true' then array['status', 'due', 'priority', 'notes']
    when properties #>> '{database,properties,Status,id}' = 'status' then array['status'] end) first_id
  where database.type = 'database'
    and exists (select from talvo_mindra.database_schemas where database_id = database.id)
    and not exists (select from talvo_mindra.database_schemas
      where database_id = database.id and property_id = first_id);
update talvo_mindra.database_schemas own set property_config = property_config
  where exists (select from talvo_mindra.database_schemas other
      where other.database_id = own.database_id and other.property_id <> own.property_id
        and lower(other.property_id) = lower(own.property_name))
    or exists (select from talvo_mindra.deleted_properties other
      where other.database_id = own.database_id and lower(other.property_id) = lower(own.property_name));

-- Rows that name an option instead of holding its id go on meaning it when it gets another name.
create function talvo_mindra.remember_option_names() returns trigger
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
    ), known as (
      select earlier -> 'id' as id, earlier -> 'name' as name from jsonb_array_elements(before) earlier
      union
      select earlier -> 'id', jsonb_array_elements(earlier -> 'earlier_names') from jsonb_array_elements(before) earlier
        where jsonb_typeof(earlier -> 'earlier_names') = 'array'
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
create trigger remember_option_names before update on talvo_mindra.database_schemas
  for each row execute function talvo_mindra.remember_option_names();
