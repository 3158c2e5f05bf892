-- A foreign key sees every row; these queries see only what the user may. `prepare_block` checks the parent.
create or replace function talvo_mindra.check_block_place() returns trigger
language plpgsql as $$
begin
  if new.database_id is distinct from old.database_id and new.database_id <> new.id
    and (tg_op = 'UPDATE' or new.database_id is distinct from new.parent_id)
  then
    if not exists (select from talvo_mindra.blocks where id = new.database_id) then
      raise foreign_key_violation using
        message = 'The database that should hold this row does not exist.', constraint = 'blocks_database_id_fkey';
    end if;
  end if;

  if new.teamspace_id is distinct from old.teamspace_id and new.teamspace_id is not null then
    if not exists (select from talvo_mindra.teamspaces where id = new.teamspace_id) then
      raise foreign_key_violation using
        message = 'The teamspace that should hold this page does not exist.', constraint = 'blocks_teamspace_id_fkey';
    end if;
  end if;

  if tg_op = 'UPDATE' and new.parent_id is distinct from old.parent_id and new.parent_id is not null then
    -- Two moves at once could each pass alone and close a circle together.
    perform pg_advisory_xact_lock(hashtextextended('move block ' || coalesce(new.created_by::text, ''), 0));
    if exists (
      with recursive above (id) as (
        select new.parent_id
        union
        select block.parent_id from talvo_mindra.blocks block join above using (id))
      select from above where id = new.id)
    then
      raise exception 'A page cannot be moved into itself or one of its subpages.';
    end if;
  end if;
  return new;
end
$$;
