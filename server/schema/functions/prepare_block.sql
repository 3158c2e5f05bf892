-- A page can get, change or lose thousands of blocks in one save, and on the embedded engine everybody waits for it. So
-- what is done for each row must be little.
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
    -- The time of the last write is also the page's save revision: each write must get a later one. Only the notes when
    -- a page was opened, and that it has got its first block or lost its last one, are no edit of the page.
    new.updated_at := greatest(clock_timestamp()::timestamptz(3), old.updated_at + interval '1 millisecond');
    if new.has_children is distinct from old.has_children
      or (new.type in ('page', 'database', 'database_row')
        and new.properties #>> '{metadata,last_opened_at}' is distinct from old.properties #>> '{metadata,last_opened_at}')
    then
      if (new.type, new.parent_id, new.database_id, new.teamspace_id, new.position, new.content, new.children, new.icon,
          new.archived, new.in_trash, '{"metadata": {}}' || (new.properties #- '{metadata,last_opened_at}'))
        is not distinct from
         (old.type, old.parent_id, old.database_id, old.teamspace_id, old.position, old.content, old.children, old.icon,
          old.archived, old.in_trash, '{"metadata": {}}' || (old.properties #- '{metadata,last_opened_at}'))
      then
        new.updated_at := old.updated_at;
      end if;
    end if;
    if new.type = 'database_row' and new.position is distinct from old.position
      and (new.type, new.parent_id, new.database_id, new.teamspace_id, new.archived, new.in_trash, new.icon, new.children,
          new.has_children, new.properties, new.content)
        is not distinct from
         (old.type, old.parent_id, old.database_id, old.teamspace_id, old.archived, old.in_trash, old.icon, old.children,
          old.has_children, old.properties, old.content)
    then
      new.updated_at := old.updated_at;
      new.last_edited_by := old.last_edited_by;
    end if;
    if current_setting('access.moves_along', true) = 'yes' then
      new.updated_at := old.updated_at;
    end if;
    if new.updated_at <> old.updated_at then
      new.changed_in := auth.jwt() ->> 'window';
      if new.changed_in is null or new.changed_in is distinct from old.changed_in then
        new.others_changed_at := old.updated_at;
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
