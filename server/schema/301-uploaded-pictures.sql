-- Everybody sees a profile's picture, and would tell the host of an address elsewhere when they look. So it is an uploaded
-- one, which a new account does not have yet.
create or replace function talvo_mindra.follow_account() returns trigger
  language plpgsql security definer set search_path = ''
  as $$
begin
  insert into talvo_mindra.profiles (id, email, full_name)
  values (new.id, new.email, coalesce(new.raw_user_meta_data ->> 'full_name', new.raw_user_meta_data ->> 'name'))
  on conflict (id) do update set email = excluded.email;
  return null;
end
$$;

create function talvo_mindra.check_picture() returns trigger
  language plpgsql
  as $$
begin
  -- Those that exist stay stored, but are not shown.
  if not exists (select from talvo_mindra.profiles where id = new.id and avatar_url = new.avatar_url) then
    raise exception 'A profile picture must be uploaded.';
  end if;
  return new;
end
$$;
create trigger check_picture before insert or update of avatar_url on talvo_mindra.profiles for each row
  when (new.avatar_url <> '' and new.avatar_url !~ '/storage/v1/object/public/talvo-mindra-avatars/[^/?#]+/[^/?#]+$')
  execute function talvo_mindra.check_picture();
