-- Recordings and imports on their way to becoming pages.

create table talvo_mindra.recordings (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  -- The page that was made from the file; the same file announced again gives the same page.
  file_path text not null,
  page_id text references talvo_mindra.blocks (id) on delete cascade,
  mode text not null default 'audio',
  file_name text,
  file_size bigint,
  mime_type text,
  duration double precision,
  options jsonb not null default '{}',
  transcript text,
  transcription_status text not null default 'none',
  transcription_error text,
  recorded_at timestamptz(3),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  unique (user_id, file_path)
);
create index recordings_page on talvo_mindra.recordings (page_id);

create table talvo_mindra.imports (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  file_name text not null,
  file_path text,
  status text not null default 'pending',
  processed_items integer not null default 0,
  total_items integer not null default 0,
  files jsonb not null default '{"pages": 0, "databases": 0, "media": 0}',
  error_message text,
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index imports_latest on talvo_mindra.imports (user_id, created_at desc);

alter table talvo_mindra.recordings enable row level security;
create policy own on talvo_mindra.recordings to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

alter table talvo_mindra.imports enable row level security;
create policy own on talvo_mindra.imports to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));
