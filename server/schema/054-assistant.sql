-- Chats with AI models, saved context, credentials of the providers and what their use cost.

-- Whether the caller looks after this server. Reads the caller's own membership, nothing more.
create function talvo_mindra.is_operator() returns boolean
language sql stable as $$
  select exists (select from shared.app_memberships
    where user_id = auth.uid()::text and app_id = 'talvo_mindra' and status = 'active' and role in ('owner', 'admin'))
$$;

create table talvo_mindra.chat_sessions (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  session_id text not null,
  title text,
  messages jsonb not null default '[]',
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  unique (user_id, session_id)
);
create index chat_sessions_latest on talvo_mindra.chat_sessions (user_id, updated_at desc);

create table talvo_mindra.mindras (
  id text primary key default gen_random_uuid()::text,
  name text not null default '',
  description text not null default '',
  instructions text not null default '',
  scopes jsonb not null default '{"app": true, "outlook": true}',
  is_default boolean not null default false,
  created_by uuid not null default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index mindras_owner on talvo_mindra.mindras (created_by, created_at);

create table talvo_mindra.mindra_files (
  id text primary key default gen_random_uuid()::text,
  mindra_id text not null references talvo_mindra.mindras (id) on delete cascade,
  name text not null,
  bucket text not null default 'media',
  path text not null,
  mime_type text,
  size bigint,
  excerpt text,
  extraction_status text not null default 'stored',
  retrieval_mode text not null default 'stored',
  chunk_count integer not null default 0,
  uploaded_by uuid not null default auth.uid(),
  uploaded_at timestamptz(3) not null default now()
);
create index mindra_files_mindra on talvo_mindra.mindra_files (mindra_id);

create table talvo_mindra.mindra_chunks (
  file_id text not null references talvo_mindra.mindra_files (id) on delete cascade,
  place integer not null,
  content text not null,
  primary key (file_id, place)
);

-- The credential itself is stored encrypted with the key of the server's data folder.
create table talvo_mindra.provider_credentials (
  user_id uuid not null default auth.uid(),
  provider text not null,
  auth_type text not null default 'api_key',
  encrypted_credential text not null,
  masked text,
  account_id text,
  expires_at timestamptz(3),
  metadata jsonb not null default '{}',
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  primary key (user_id, provider)
);

create table talvo_mindra.ai_requests (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  provider text not null,
  model text,
  status text not null,
  latency_ms double precision,
  prompt_tokens integer,
  completion_tokens integer,
  cost_usd double precision,
  error text,
  extras jsonb not null default '{}',
  created_at timestamptz(3) not null default now()
);
create index ai_requests_latest on talvo_mindra.ai_requests (created_at desc);
create index ai_requests_provider on talvo_mindra.ai_requests (provider, created_at desc);

alter table talvo_mindra.chat_sessions enable row level security;
create policy own on talvo_mindra.chat_sessions to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

alter table talvo_mindra.mindras enable row level security;
create policy own on talvo_mindra.mindras to authenticated
  using (created_by = (select auth.uid())) with check (created_by = (select auth.uid()));

alter table talvo_mindra.mindra_files enable row level security;
create policy with_mindra on talvo_mindra.mindra_files to authenticated
  using (exists (select from talvo_mindra.mindras mindra where mindra.id = mindra_files.mindra_id))
  with check (exists (select from talvo_mindra.mindras mindra where mindra.id = mindra_files.mindra_id));

alter table talvo_mindra.mindra_chunks enable row level security;
create policy with_file on talvo_mindra.mindra_chunks to authenticated
  using (exists (select from talvo_mindra.mindra_files file where file.id = mindra_chunks.file_id))
  with check (exists (select from talvo_mindra.mindra_files file where file.id = mindra_chunks.file_id));

alter table talvo_mindra.provider_credentials enable row level security;
create policy own on talvo_mindra.provider_credentials to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

alter table talvo_mindra.ai_requests enable row level security;
create policy write_own on talvo_mindra.ai_requests for insert to authenticated
  with check (user_id = (select auth.uid()));
create policy read_as_operator on talvo_mindra.ai_requests for select to authenticated
  using ((select talvo_mindra.is_operator()));
