-- What every application account has: a profile, a membership with a role, settings, keys of outside services.
create schema talvo_mindra;
create schema shared;
grant usage on schema talvo_mindra, shared to anon, authenticated, service_role;
-- Row-level security decides about rows; a table that forgets to switch it on shows in the tests.
alter default privileges in schema talvo_mindra grant select, insert, update, delete on tables to authenticated, service_role;
alter default privileges in schema talvo_mindra grant usage, select on sequences to authenticated, service_role;
alter default privileges revoke execute on functions from public;
alter default privileges in schema talvo_mindra grant execute on functions to authenticated, service_role;

create table talvo_mindra.profiles (
  id uuid primary key references auth.users (id) on delete cascade,
  username text constraint profiles_username_key unique,
  full_name text,
  email text,
  bio text,
  avatar_url text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
alter table talvo_mindra.profiles enable row level security;
-- People see each other's profiles: they stand beside comments and are found when mentioning someone.
create policy everybody_reads on talvo_mindra.profiles for select to authenticated using (true);
create policy own_insert on talvo_mindra.profiles for insert to authenticated with check (id = (select auth.uid()));
create policy own_update on talvo_mindra.profiles for update to authenticated
  using (id = (select auth.uid())) with check (id = (select auth.uid()));

create table shared.app_memberships (
  user_id text not null,
  app_id text not null,
  status text not null default 'active',
  role text not null default 'user',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  primary key (user_id, app_id)
);
grant select on shared.app_memberships to authenticated;
alter table shared.app_memberships enable row level security;
create policy own on shared.app_memberships for select to authenticated using (user_id = (select auth.uid())::text);

-- The first account of a server owns it; everybody after that is a user until an administrator says otherwise.
create function shared.ensure_membership(account uuid) returns shared.app_memberships
  language plpgsql security definer set search_path = ''
  as $$
declare
  membership shared.app_memberships;
begin
  select * into membership from shared.app_memberships where user_id = account::text and app_id = 'talvo_mindra';
  if found then
    return membership;
  end if;
  lock table shared.app_memberships in share row exclusive mode;
  insert into shared.app_memberships (user_id, app_id, role)
  values (account::text, 'talvo_mindra', case
    when exists (select from shared.app_memberships where app_id = 'talvo_mindra' and role = 'owner') then 'user'
    else 'owner' end)
  on conflict (user_id, app_id) do update set updated_at = now()
  returning * into membership;
  return membership;
end
$$;

-- The profile is made with the account and keeps its mail address; name and picture are the person's own to change.
create function talvo_mindra.follow_account() returns trigger
  language plpgsql security definer set search_path = ''
  as $$
begin
  insert into talvo_mindra.profiles (id, email, full_name, avatar_url)
  values (
    new.id,
    new.email,
    coalesce(new.raw_user_meta_data ->> 'full_name', new.raw_user_meta_data ->> 'name'),
    coalesce(new.raw_user_meta_data ->> 'avatar_url', new.raw_user_meta_data ->> 'picture')
  )
  on conflict (id) do update set email = excluded.email;
  return null;
end
$$;
create trigger profile_follows after insert or update of email on auth.users
  for each row execute function talvo_mindra.follow_account();

create table talvo_mindra.user_settings (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null default auth.uid() constraint user_settings_user_id_key unique,
  settings jsonb not null default '{}',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
alter table talvo_mindra.user_settings enable row level security;
create policy own on talvo_mindra.user_settings to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

create table talvo_mindra.user_api_keys (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null default auth.uid(),
  provider text not null,
  api_key text not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  constraint user_api_keys_user_id_provider_key unique (user_id, provider)
);
alter table talvo_mindra.user_api_keys enable row level security;
create policy own on talvo_mindra.user_api_keys to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

create table talvo_mindra.app_business_metrics (
  id uuid primary key default gen_random_uuid(),
  event_type text not null,
  user_id uuid default auth.uid(),
  session_id text,
  url text,
  referrer text,
  utm_source text,
  utm_medium text,
  utm_campaign text,
  device_type text,
  browser text,
  metadata jsonb not null default '{}',
  created_at timestamptz not null default now()
);
create index app_business_metrics_time on talvo_mindra.app_business_metrics (created_at);
alter table talvo_mindra.app_business_metrics enable row level security;
create policy own_insert on talvo_mindra.app_business_metrics for insert to authenticated
  with check (user_id = (select auth.uid()));
