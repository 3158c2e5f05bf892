-- Accounts and their sessions. A hosted backend brings these tables itself.
create table auth.users (
  id uuid primary key default gen_random_uuid(),
  email text not null unique check (email = lower(email)),
  encrypted_password text,
  raw_user_meta_data jsonb not null default '{}',
  raw_app_meta_data jsonb not null default '{}',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  last_sign_in_at timestamptz
);

create table auth.identities (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users (id) on delete cascade,
  provider text not null,
  provider_id text not null,
  identity_data jsonb not null default '{}',
  created_at timestamptz not null default now(),
  last_sign_in_at timestamptz not null default now(),
  unique (provider, provider_id)
);
create index identities_user on auth.identities (user_id);

create table auth.sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users (id) on delete cascade,
  -- How the session began: password, recovery, or the name of a provider.
  began_with text not null,
  created_at timestamptz not null default now(),
  refreshed_at timestamptz not null default now(),
  -- The refresh tokens of a session are numbered; only the newest one counts.
  refresh_number int not null default 0
);
create index sessions_user on auth.sessions (user_id);

-- Single-use codes that a browser brings back from a provider or a mail link.
create table auth.codes (
  fingerprint text primary key,
  user_id uuid not null references auth.users (id) on delete cascade,
  began_with text not null,
  code_challenge text not null,
  expires_at timestamptz not null
);
