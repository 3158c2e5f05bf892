-- A page can get, change or lose thousands of blocks in one save, and on the embedded engine everybody waits for it.
-- So what is done for each row must be little.

-- As before, except that the page that holds all the new blocks is looked up once.
create or replace function talvo_mindra.prepare_block() returns trigger
language plpgsql as $$
declare
  body jsonb;
  place text;
begin
  new.properties := coalesce(new.properties, '{}');
  new.archived := coalesce(new.archived, false);
  new.in_trash := coalesce(new.in_trash, false);

  -- Row screens write a row's whole properties without its body, so the body must not live there.
  if new.type in ('page', 'database', 'database_row') and new.properties ? 'content' then
    body := new.properties -> 'content';
    if jsonb_typeof(body) <> 'null' and (tg_op = 'UPDATE' or new.content is null) then
      new.content := case jsonb_typeof(body) when 'string' then body #>> '{}' else body::text end;
    end if;
    new.properties := new.properties - 'content';
  end if;

  if tg_op = 'UPDATE' then
    -- The time of the last write is also the page's save revision: each write must get a later one. Only the note
    -- that a page has got its first block, or lost its last one, is no edit of the page.
    new.updated_at := greatest(clock_timestamp()::timestamptz(3), old.updated_at + interval '1 millisecond');
    if new.has_children is distinct from old.has_children then
      if (new.type, new.parent_id, new.database_id, new.teamspace_id, new.position, new.properties, new.content,
          new.children, new.icon, new.archived, new.in_trash)
        is not distinct from
         (old.type, old.parent_id, old.database_id, old.teamspace_id, old.position, old.properties, old.content,
          old.children, old.icon, old.archived, old.in_trash)
      then
        new.updated_at := old.updated_at;
      end if;
    end if;
  end if;

  -- A foreign key sees every row; a page of somebody else is no place for a block.
  if new.parent_id is not null and (tg_op = 'INSERT' or new.parent_id is distinct from old.parent_id) then
    -- The setting lasts as long as the transaction, whose user may not change.
    place := current_user || ' ' || new.parent_id;
    if place is distinct from current_setting('access.known_parent', true) then
      perform 1 from talvo_mindra.blocks where id = new.parent_id;
      if not found then
        raise foreign_key_violation using
          message = 'The page that should hold this block does not exist.',
          constraint = 'blocks_parent_id_fkey';
      end if;
      perform set_config('access.known_parent', place, true);
    end if;
  end if;
  return new;
end
$$;

-- Most blocks lie in no database and no teamspace, and stay where they are.
drop trigger check_block_place on talvo_mindra.blocks;
create trigger check_new_block_place before insert on talvo_mindra.blocks
  for each row when (new.database_id is not null or new.teamspace_id is not null)
  execute function talvo_mindra.check_block_place();
create trigger check_block_place before update of parent_id, database_id, teamspace_id on talvo_mindra.blocks
  for each row when ((new.parent_id, new.database_id, new.teamspace_id)
    is distinct from (old.parent_id, old.database_id, old.teamspace_id))
  execute function talvo_mindra.check_block_place();

-- As before, but each line is put together as text: merging JSON objects copies every row three times.
create or replace function notices.announce() returns trigger
  language plpgsql
  as $$
declare
  lines text;
  head text := format('{"schema": %s, "table": %s, "type": %s, "record": ',
    to_json(tg_table_schema::text), to_json(tg_table_name::text), to_json(tg_op));
  unheard text[] := coalesce(tg_argv::text[], '{}');
begin
  if tg_op = 'INSERT' then
    select string_agg(head || (to_jsonb(n) - unheard)::text || ', "old": null}', E'\n') into lines from new_rows n;
  elsif tg_op = 'DELETE' then
    select string_agg(head || 'null, "old": ' || (to_jsonb(o) - unheard)::text || '}', E'\n') into lines from old_rows o;
  else
    -- Both lists hold the changed rows in the same order.
    select string_agg(head || later || ', "old": ' || earlier || '}', E'\n') into lines
      from unnest(
        array(select (to_jsonb(n) - unheard)::text from new_rows n),
        array(select (to_jsonb(o) - unheard)::text from old_rows o)) as pair (later, earlier);
  end if;
  if lines is not null then
    perform notices.append(lines);
  end if;
  return null;
end
$$;

-- For each deleted row, some twenty foreign keys look for rows that refer to it. This asks once for all of them, and
-- deletes the user's blocks of a page to which nothing refers. The caller deletes the rest in the ordinary way.
create function access.delete_unreferenced(page text, ids text[]) returns void
language plpgsql security definer set search_path = '' as $$
declare
  reference record;
  referenced text[] := '{}';
  found text[];
begin
  -- Only a superuser, as on the embedded engine, may leave the foreign keys out.
  if not (select rolsuper from pg_catalog.pg_roles where rolname = current_user) then
    return;
  end if;
  -- Locked rows get no new references.
  ids := array(select id from talvo_mindra.blocks
    where parent_id = page and id = any(ids) and created_by = auth.uid()
      and type not in ('page', 'database', 'database_row') for update);
  for reference in
    select conrelid::regclass as referrer, attname as name
    from pg_catalog.pg_constraint join pg_catalog.pg_attribute on attrelid = conrelid and attnum = conkey[1]
    where confrelid = 'talvo_mindra.blocks'::regclass and contype = 'f'
  loop
    execute format('select array(select %I from %s where %1$I = any($1))', reference.name, reference.referrer)
      into found using ids;
    referenced := referenced || found;
  end loop;
  perform set_config('session_replication_role', 'replica', true);
  delete from talvo_mindra.blocks where id = any(ids) and id <> all(referenced);
  perform set_config('session_replication_role', 'origin', true);
end
$$;
-- Whatever else happens when a block is deleted still does.
alter table talvo_mindra.blocks enable always trigger announce_delete, enable always trigger search_delete;
grant execute on function access.delete_unreferenced to authenticated;
