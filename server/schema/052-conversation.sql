-- What people say about pages and how pages point at each other.

create table talvo_mindra.comments (
  id text primary key default gen_random_uuid()::text,
  -- The place that the comment is about, such as one cell of a row: a text key, not the id of a block.
  block_id text not null,
  page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  parent_comment_id text references talvo_mindra.comments (id) on delete cascade,
  content text not null,
  is_resolved boolean not null default false,
  resolved_by uuid,
  resolved_at timestamptz(3),
  created_by uuid not null default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index comments_place on talvo_mindra.comments (block_id, created_at);
create index comments_page on talvo_mindra.comments (page_id, created_at);
create index comments_parent on talvo_mindra.comments (parent_comment_id) where parent_comment_id is not null;

create table talvo_mindra.mentions (
  id text primary key default gen_random_uuid()::text,
  source_block_id text not null,
  source_page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  mention_type text not null,
  target_id text,
  target_date text,
  display_text text,
  position_start integer,
  position_end integer,
  created_by uuid not null default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index mentions_block on talvo_mindra.mentions (source_block_id);
create index mentions_page on talvo_mindra.mentions (source_page_id);
create index mentions_target on talvo_mindra.mentions (target_id) where target_id is not null;

create table talvo_mindra.synced_blocks (
  id text primary key default gen_random_uuid()::text,
  source_block_id text not null references talvo_mindra.blocks (id) on delete cascade,
  instance_block_id text not null unique references talvo_mindra.blocks (id) on delete cascade,
  instance_page_id text,
  is_original boolean not null default false,
  created_by uuid not null default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index synced_blocks_source on talvo_mindra.synced_blocks (source_block_id);

alter table talvo_mindra.comments enable row level security;
create policy read_with_page on talvo_mindra.comments for select to authenticated
  using (exists (select from talvo_mindra.blocks page where page.id = comments.page_id));
create policy write_own on talvo_mindra.comments for insert to authenticated
  with check (created_by = (select auth.uid())
    and exists (select from talvo_mindra.blocks page where page.id = comments.page_id));
create policy change_own on talvo_mindra.comments for update to authenticated
  using (created_by = (select auth.uid())) with check (created_by = (select auth.uid()));
create policy delete_own on talvo_mindra.comments for delete to authenticated
  using (created_by = (select auth.uid()));

alter table talvo_mindra.mentions enable row level security;
create policy read_with_page on talvo_mindra.mentions for select to authenticated
  using (exists (select from talvo_mindra.blocks page where page.id = mentions.source_page_id));
create policy write_own on talvo_mindra.mentions for insert to authenticated
  with check (created_by = (select auth.uid())
    and exists (select from talvo_mindra.blocks page where page.id = mentions.source_page_id));
create policy change_own on talvo_mindra.mentions for update to authenticated
  using (created_by = (select auth.uid())) with check (created_by = (select auth.uid()));
create policy delete_own on talvo_mindra.mentions for delete to authenticated
  using (created_by = (select auth.uid()));

alter table talvo_mindra.synced_blocks enable row level security;
create policy own on talvo_mindra.synced_blocks to authenticated
  using (created_by = (select auth.uid()))
  with check (created_by = (select auth.uid())
    and exists (select from talvo_mindra.blocks block where block.id = synced_blocks.source_block_id)
    and exists (select from talvo_mindra.blocks block where block.id = synced_blocks.instance_block_id));
