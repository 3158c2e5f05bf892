-- Rows without an owner show to every account. Those that exist stay usable; no user can make another.
create policy made_with_owner on talvo_mindra.blocks as restrictive for insert to authenticated
  with check (created_by is not null);
create policy made_with_owner on talvo_mindra.teamspaces as restrictive for insert to authenticated
  with check (created_by is not null);

create function talvo_mindra.keep_owner() returns trigger
language plpgsql as $$
begin
  if row_security_active(tg_relid) then
    raise insufficient_privilege using message = 'permission denied: this must keep its owner';
  end if;
  return new;
end
$$;
create trigger keep_owner before update on talvo_mindra.blocks
  for each row when (new.created_by is null and old.created_by is not null) execute function talvo_mindra.keep_owner();
create trigger keep_owner before update on talvo_mindra.teamspaces
  for each row when (new.created_by is null and old.created_by is not null) execute function talvo_mindra.keep_owner();

-- A foreign key sees every row; these queries see only what the user may. `prepare_block` checks the parent.
create function talvo_mindra.check_block_place() returns trigger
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
    perform pg_advisory_xact_lock(hashtextextended('move block', 0));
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
create trigger check_block_place before insert or update of parent_id, database_id, teamspace_id on talvo_mindra.blocks
  for each row execute function talvo_mindra.check_block_place();

-- Nor can a comment or a mention be written on an own page and then moved to somebody else's.
create policy stays_with_page on talvo_mindra.comments as restrictive for update to authenticated
  using (true) with check (exists (select from talvo_mindra.blocks page where page.id = comments.page_id));
create policy stays_with_page on talvo_mindra.mentions as restrictive for update to authenticated
  using (true) with check (exists (select from talvo_mindra.blocks page where page.id = mentions.source_page_id));

-- People are found and recognized by the address in their profile, so it is always that of their account.
update talvo_mindra.profiles profile set email = account.email
  from auth.users account where account.id = profile.id and profile.email is distinct from account.email;

create function talvo_mindra.keep_profile_email() returns trigger
  language plpgsql security definer set search_path = ''
  as $$
declare
  own text := (select email from auth.users where id = new.id);
begin
  if lower(nullif(new.email, '')) <> own then
    raise insufficient_privilege using message = 'A profile shows the email address of its account.';
  end if;
  new.email := own;
  return new;
end
$$;
create trigger keep_profile_email before insert or update of email on talvo_mindra.profiles
  for each row execute function talvo_mindra.keep_profile_email();
