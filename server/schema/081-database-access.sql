-- A database's access settings narrow who sees its shared (ownerless) rows, whichever protocol asks. They never widen
-- it: a row that belongs to somebody stays theirs alone.

create schema access;
grant usage on schema access to authenticated;

-- One row for each database whose settings take something away, kept in step with the database's block.
create table access.restrictions (
  database_id text primary key references talvo_mindra.blocks (id) on delete cascade,
  -- Who sees every row and may change the settings: the database's owner, or else whoever restricted it.
  manager uuid,
  hides_rows boolean not null,
  person_property_id text
);

create function access.settings_of(properties jsonb) returns jsonb
language sql immutable as $$
  select coalesce(nullif(properties #> '{metadata,database_access}', 'null'), properties -> 'database_access', '{}')
$$;

create function access.record_restriction(id text, settings jsonb, manager uuid) returns void
language plpgsql set search_path = '' as $$
declare
  level text := coalesce(settings ->> 'access_level', settings ->> 'database_access_level', 'workspace');
  person text := case when settings -> 'person_property_access_enabled' = 'true' then settings ->> 'person_property_id' end;
  hides boolean := level not in ('public', 'private') and (level = 'restricted' or person is not null);
begin
  delete from access.restrictions where database_id = id;
  if hides or settings -> 'can_export' = 'false' or settings -> 'can_duplicate' = 'false' then
    insert into access.restrictions values (id, manager, hides, person);
  end if;
end
$$;

create function access.follow_settings() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  settings jsonb := access.settings_of(new.properties);
begin
  if tg_op = 'UPDATE' then
    if (settings, new.created_by, new.type) is not distinct from (access.settings_of(old.properties), old.created_by, old.type) then
      return null;
    end if;
    if exists (select from access.restrictions where database_id = new.id and manager <> auth.uid()) then
      raise insufficient_privilege using message = 'Only the person who restricted this database can change its access.';
    end if;
  end if;
  perform access.record_restriction(new.id, settings, coalesce(new.created_by, auth.uid()));
  return null;
end
$$;
create trigger follow_access_on_insert after insert on talvo_mindra.blocks
  for each row when (new.type = 'database') execute function access.follow_settings();
create trigger follow_access_on_update after update on talvo_mindra.blocks
  for each row when (old.type = 'database' or new.type = 'database') execute function access.follow_settings();

select access.record_restriction(id, access.settings_of(properties), coalesce(created_by, last_edited_by))
from talvo_mindra.blocks where type = 'database';

-- The same rule as `isRowVisibleToUser` in the engine, except that the manager sees every row.
create function access.hides_row(of_database text, properties jsonb) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (
    select from access.restrictions restriction
    where restriction.database_id = of_database and restriction.hides_rows
      and restriction.manager is distinct from auth.uid()
      and not exists (
        select from jsonb_array_elements(case jsonb_typeof(properties -> restriction.person_property_id)
          when 'array' then properties -> restriction.person_property_id else '[]' end) person
        where coalesce(nullif(person ->> 'id', ''), person ->> 'user_id', person #>> '{}') = auth.uid()::text))
$$;

-- The blocks of a row's page are hidden along with the row.
create function access.hides_content(parent text) returns boolean
language sql stable security definer set search_path = '' as $$
  with recursive ancestors as (
    select id, type, parent_id, database_id, properties, created_by from talvo_mindra.blocks where id = parent
    union
    select above.id, above.type, above.parent_id, above.database_id, above.properties, above.created_by
    from talvo_mindra.blocks above join ancestors on above.id = ancestors.parent_id
  )
  select exists (
    select from ancestors
    where type = 'database_row' and created_by is distinct from auth.uid() and access.hides_row(database_id, properties))
$$;

create function access.has_hidden_rows() returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from access.restrictions where hides_rows and manager is distinct from auth.uid())
$$;

create policy database_access on talvo_mindra.blocks as restrictive to authenticated
  using (case
    when created_by is not null or not (select access.has_hidden_rows()) then true
    when type = 'database_row' then not access.hides_row(database_id, properties)
    else not access.hides_content(parent_id) end)
  with check (true);

grant execute on function access.settings_of, access.hides_row, access.hides_content, access.has_hidden_rows
  to authenticated;
