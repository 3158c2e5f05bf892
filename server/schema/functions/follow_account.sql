-- The profile is made with the account and keeps its mail address; name and picture are the person's own to change.
-- Everybody sees the picture, and would tell the host of an address elsewhere when they look. So it is an uploaded one,
-- which a new account does not have yet.
create or replace function talvo_mindra.follow_account() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into talvo_mindra.profiles (id, email, full_name)
  values (new.id, new.email, coalesce(new.raw_user_meta_data ->> 'full_name', new.raw_user_meta_data ->> 'name'))
  on conflict (id) do update set email = excluded.email;
  return null;
end
$$;
