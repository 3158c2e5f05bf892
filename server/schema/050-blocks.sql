-- Pages, databases, database rows and the content blocks that are rows of their own: one table for all.

create schema if not exists talvo_mindra;

create table talvo_mindra.teamspaces (
  id text primary key default gen_random_uuid()::text,
  name text not null,
  icon text,
  is_default boolean not null default false,
  created_by uuid default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index teamspaces_owner on talvo_mindra.teamspaces (created_by);

-- The text of a title, which is stored as text or as a list of runs.
create function talvo_mindra.title_text(title jsonb) returns text
language sql immutable parallel safe as $$
  select case jsonb_typeof(title)
    when 'string' then title #>> '{}'
    when 'array' then (
      select string_agg(
        case when jsonb_typeof(run) = 'string' then run #>> '{}'
             else coalesce(run ->> 'plain_text', run #>> '{text,content}', run ->> 'text', '') end, '' order by place)
      from jsonb_array_elements(title) with ordinality as runs(run, place))
    when 'object' then coalesce(
      case when jsonb_typeof(title -> 'title') in ('array', 'string') then talvo_mindra.title_text(title -> 'title') end,
      title ->> 'plain_text', title #>> '{text,content}', title ->> 'text')
  end
$$;

create table talvo_mindra.blocks (
  -- Made by the client, usually a UUID; text, because a browser without a secure context makes other ids.
  id text primary key default gen_random_uuid()::text check (id <> '' and position(chr(31) in id) = 0),
  type text not null,
  parent_id text references talvo_mindra.blocks (id) on delete cascade,
  database_id text references talvo_mindra.blocks (id) on delete cascade,
  teamspace_id text references talvo_mindra.teamspaces (id) on delete set null,
  position double precision,
  properties jsonb not null default '{}',
  -- The body of a page: the JSON text of its blocks, kept as it came.
  content text,
  children jsonb,
  icon jsonb,
  has_children boolean,
  archived boolean default false,
  in_trash boolean default false,
  created_by uuid default auth.uid(),
  last_edited_by uuid default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  search_vector tsvector generated always as
    (to_tsvector('simple', left(coalesce(talvo_mindra.title_text(properties -> 'title'), ''), 2000))) stored
);
create index blocks_parent on talvo_mindra.blocks (parent_id, created_at);
create index blocks_database on talvo_mindra.blocks (database_id, updated_at desc) where database_id is not null;
create index blocks_owner on talvo_mindra.blocks (created_by, type, updated_at desc);
create index blocks_teamspace on talvo_mindra.blocks (teamspace_id) where teamspace_id is not null;
create index blocks_trash on talvo_mindra.blocks (created_by, updated_at desc) where in_trash;
create index blocks_favorites on talvo_mindra.blocks (created_by) where properties @> '{"is_favorite": true}';
create index blocks_recordings on talvo_mindra.blocks (created_by, created_at desc) where properties ? 'audioFilePath';
create index blocks_page_links on talvo_mindra.blocks ((properties ->> 'page_id')) where type = 'page_link';
create index blocks_search on talvo_mindra.blocks using gin (search_vector);

create function talvo_mindra.prepare_block() returns trigger
language plpgsql as $$
declare
  body jsonb;
begin
  new.properties := coalesce(new.properties, '{}');
  new.archived := coalesce(new.archived, false);
  new.in_trash := coalesce(new.in_trash, false);

  -- Row screens write a row's whole properties without its body, so the body must not live there.
  if new.type in ('page', 'database', 'database_row') and new.properties ? 'content' then
    body := new.properties -> 'content';
    if jsonb_typeof(body) <> 'null' and (tg_op = 'UPDATE' or new.content is null) then
      new.content := case jsonb_typeof(body) when 'string' then body #>> '{}' else body::text end;
    end if;
    new.properties := new.properties - 'content';
  end if;

  if tg_op = 'UPDATE' then
    -- The time of the last write is also the page's save revision: each write must get a later one. Only the note
    -- that a page has got its first block, or lost its last one, is no edit of the page.
    new.updated_at := greatest(clock_timestamp()::timestamptz(3), old.updated_at + interval '1 millisecond');
    if new.has_children is distinct from old.has_children then
      if (new.type, new.parent_id, new.database_id, new.teamspace_id, new.position, new.properties, new.content,
          new.children, new.icon, new.archived, new.in_trash)
        is not distinct from
         (old.type, old.parent_id, old.database_id, old.teamspace_id, old.position, old.properties, old.content,
          old.children, old.icon, old.archived, old.in_trash)
      then
        new.updated_at := old.updated_at;
      end if;
    end if;
  end if;

  -- A foreign key sees every row; a page of somebody else is no place for a block.
  if new.parent_id is not null and (tg_op = 'INSERT' or new.parent_id is distinct from old.parent_id) then
    perform 1 from talvo_mindra.blocks where id = new.parent_id;
    if not found then
      raise foreign_key_violation using
        message = 'The page that should hold this block does not exist.',
        constraint = 'blocks_parent_id_fkey';
    end if;
  end if;
  return new;
end
$$;
create trigger prepare_block before insert or update on talvo_mindra.blocks
  for each row execute function talvo_mindra.prepare_block();

-- What a create request made, so that the same request sent again gives the same record.
create table talvo_mindra.create_requests (
  user_id uuid not null default auth.uid(),
  request_id text not null,
  block_id text not null references talvo_mindra.blocks (id) on delete cascade deferrable initially deferred,
  created_at timestamptz(3) not null default now(),
  primary key (user_id, request_id)
);
create index create_requests_block on talvo_mindra.create_requests (block_id);

alter table talvo_mindra.teamspaces enable row level security;
create policy own_or_ownerless on talvo_mindra.teamspaces to authenticated
  using (created_by = (select auth.uid()) or created_by is null)
  with check (created_by = (select auth.uid()) or created_by is null);

alter table talvo_mindra.blocks enable row level security;
create policy own_or_ownerless on talvo_mindra.blocks to authenticated
  using (created_by = (select auth.uid()) or created_by is null)
  with check (created_by = (select auth.uid()) or created_by is null);

alter table talvo_mindra.create_requests enable row level security;
create policy own on talvo_mindra.create_requests to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));
