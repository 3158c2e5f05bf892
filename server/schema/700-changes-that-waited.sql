-- When each part of a column or view, and the place of a page, was changed last, and in which window. A change that waited in a
-- window for the server gives way to a later one of the same part.
create table talvo_mindra.changed_parts (
  owner text not null,
  part text not null,
  changed_at timestamptz(3) not null default clock_timestamp(),
  changed_in text,
  primary key (owner, part)
);
create index changed_parts_time on talvo_mindra.changed_parts (changed_at);
-- Only the triggers below use it.
alter table talvo_mindra.changed_parts enable row level security;

-- What people change one by one: a name, one setting, one option.
create function talvo_mindra.parts_of(entry jsonb) returns table (part text, value jsonb)
language sql immutable set search_path = '' as $$
  select key, value from jsonb_each(entry) where jsonb_typeof(value) <> 'object' and key <> 'updated_at'
  union all
  select whole.key || ' ' || inner_part.key, inner_part.value
    from jsonb_each(entry) whole,
      jsonb_each(case jsonb_typeof(whole.value) when 'object' then whole.value else '{}' end) inner_part
    where inner_part.key <> 'options'
  union all
  select distinct on (option ->> 'id') 'option ' || (option ->> 'id'), option
    from jsonb_array_elements(case jsonb_typeof(entry #> '{property_config,options}')
      when 'array' then entry #> '{property_config,options}' else '[]' end) option
    where option ->> 'id' is not null
$$;

-- `access.waited` is set for the statement that makes the change itself, and not for what follows from it elsewhere. A refusal
-- says what was wanted, as its window shows that.
create function talvo_mindra.give_way_to_later() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  waited float8 := nullif(current_setting('access.waited', true), '')::float8;
  since timestamptz := clock_timestamp() - waited * interval '1 millisecond';
  own text := auth.jwt() ->> 'window';
  is_deletion boolean := tg_op = 'DELETE';
  owner_id text;
  title text;
  parts text[];
  late text;
  written_at timestamptz;
begin
  if tg_table_name = 'blocks' then
    if current_setting('access.moves_along', true) = 'yes' then
      return new;
    end if;
    owner_id := old.id;
    parts := array['place'];
    is_deletion := new.in_trash and not old.in_trash;
    if is_deletion then
      parts := '{}';
      written_at := case when old.changed_in = own then old.others_changed_at else old.updated_at end;
      -- What was made and deleted without a connection arrives at once, one after the other.
      late := case when written_at > greatest(since, old.created_at) then 'text' end;
      -- What lies in it would go along.
      if late is null and waited is not null then
        select 'text' into late from talvo_mindra.blocks inner_block
          where old.id in (inner_block.parent_id, inner_block.database_id) and not inner_block.in_trash
            and inner_block.type in ('page', 'database', 'database_row')
            and case when inner_block.changed_in = own then inner_block.others_changed_at else inner_block.updated_at end
              > greatest(since, inner_block.created_at)
          limit 1;
      end if;
    end if;
    title := coalesce(old.properties #>> '{title,0,plain_text}', old.properties ->> 'title');
  elsif tg_table_name = 'database_views' then
    owner_id := old.id;
    title := old.name;
  else
    owner_id := concat_ws(' ', old.database_id, old.property_id);
    title := old.property_name;
  end if;
  if parts is null and not is_deletion then
    parts := array(
      select part from talvo_mindra.parts_of(to_jsonb(old)) before
        full join talvo_mindra.parts_of(to_jsonb(new)) after using (part)
        where before.value is distinct from after.value);
  end if;

  if waited is not null then
    if late is null then
      select part into late from talvo_mindra.changed_parts
        where owner = owner_id and (is_deletion or part = any(parts)) and changed_at > since
          and (changed_in is null or changed_in is distinct from own)
        limit 1;
    end if;
    if late is not null then
      raise exception using errcode = 'P0409', message = coalesce(nullif(title, ''), 'Untitled') || case
        when is_deletion then ': deleted'
        when late = 'place' then ': moved'
        when late in ('name', 'property_name') then ', name: ' || (to_jsonb(new) ->> late)
        when late like 'option %' then ', option: ' || coalesce((
          select value ->> 'name' from talvo_mindra.parts_of(to_jsonb(new)) where part = late), 'deleted')
        else ': other settings' end;
    end if;
  end if;
  if tg_op = 'DELETE' then
    return old;
  end if;
  -- Its time is that of the edit, as a later one may have waited as well and arrive after it.
  insert into talvo_mindra.changed_parts (owner, part, changed_at, changed_in)
    select owner_id, unnest(parts), coalesce(since, clock_timestamp()), own
    on conflict (owner, part) do update
      set changed_at = greatest(changed_parts.changed_at, excluded.changed_at), changed_in = excluded.changed_in;
  return new;
end
$$;

create trigger give_way_to_later before update or delete on talvo_mindra.database_schemas
  for each row execute function talvo_mindra.give_way_to_later();
create trigger give_way_to_later before update or delete on talvo_mindra.database_views
  for each row execute function talvo_mindra.give_way_to_later();
create trigger give_way_to_later before update of parent_id, teamspace_id, in_trash on talvo_mindra.blocks
  for each row when (new.type in ('page', 'database', 'database_row')
    and (new.parent_id, new.teamspace_id, new.in_trash) is distinct from (old.parent_id, old.teamspace_id, old.in_trash))
  execute function talvo_mindra.give_way_to_later();
