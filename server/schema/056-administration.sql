-- Keys for programs of the user's own, prompts that operators change, and videos that the app shows.

create table talvo_mindra.api_keys (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  name text not null,
  -- The key itself is shown once and never stored.
  key_hash text not null unique,
  prefix text not null,
  last_four text not null,
  created_at timestamptz(3) not null default now(),
  last_used_at timestamptz(3),
  revoked_at timestamptz(3)
);
create index api_keys_owner on talvo_mindra.api_keys (user_id, created_at);

create table talvo_mindra.prompt_overrides (
  id text primary key default gen_random_uuid()::text,
  overrides jsonb not null default '{}',
  updated_by uuid default auth.uid(),
  updated_at timestamptz(3) not null default now()
);

create table talvo_mindra.prompt_versions (
  version integer generated always as identity primary key,
  presets jsonb not null default '[]',
  published_by uuid default auth.uid(),
  updated_at timestamptz(3) not null default now()
);

create table talvo_mindra.resources (
  id text primary key default gen_random_uuid()::text,
  name text not null,
  url text not null,
  description text,
  created_at timestamptz(3) not null default now()
);

alter table talvo_mindra.api_keys enable row level security;
create policy own on talvo_mindra.api_keys to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

alter table talvo_mindra.prompt_overrides enable row level security;
create policy operators on talvo_mindra.prompt_overrides to authenticated
  using ((select talvo_mindra.is_operator())) with check ((select talvo_mindra.is_operator()));

alter table talvo_mindra.prompt_versions enable row level security;
create policy operators on talvo_mindra.prompt_versions to authenticated
  using ((select talvo_mindra.is_operator())) with check ((select talvo_mindra.is_operator()));

alter table talvo_mindra.resources enable row level security;
create policy everybody_reads on talvo_mindra.resources for select to authenticated using (true);
create policy operators_write on talvo_mindra.resources to authenticated
  using ((select talvo_mindra.is_operator())) with check ((select talvo_mindra.is_operator()));
