-- What belongs to a database: its properties, views, relations, automations and computed values.

create table talvo_mindra.database_schemas (
  database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  property_id text not null check (property_id <> ''),
  property_name text not null,
  property_type text not null default 'text',
  property_config jsonb not null default '{}',
  property_position double precision not null default 0,
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  primary key (database_id, property_id)
);

create table talvo_mindra.database_views (
  id text primary key default gen_random_uuid()::text,
  database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  name text not null default 'Table',
  view_type text not null default 'table',
  config jsonb not null default '{}',
  format jsonb not null default '{}',
  query jsonb not null default '{"filter": [], "sorts": [], "groups": []}',
  is_default boolean not null default false,
  created_by uuid default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index database_views_database on talvo_mindra.database_views (database_id);

-- One record for each relation property. A two-way relation is two of them, each naming the other's property.
create table talvo_mindra.relations (
  id text primary key default gen_random_uuid()::text,
  from_database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  to_database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  from_property_id text not null,
  to_property_id text,
  relation_type text not null default 'one_way',
  created_at timestamptz(3) not null default now(),
  unique (from_database_id, from_property_id)
);
create index relations_target on talvo_mindra.relations (to_database_id, to_property_id);

create table talvo_mindra.relation_links (
  id text primary key default gen_random_uuid()::text,
  relation_id text not null references talvo_mindra.relations (id) on delete cascade,
  from_page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  to_page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  created_time timestamptz(3) not null default now(),
  unique (relation_id, from_page_id, to_page_id)
);
create index relation_links_order on talvo_mindra.relation_links (relation_id, from_page_id, created_time);
create index relation_links_from on talvo_mindra.relation_links (from_page_id);
create index relation_links_to on talvo_mindra.relation_links (to_page_id);

-- Lists of links are paged by their time, so the links of one row must not share one.
create function talvo_mindra.time_relation_link() returns trigger
language plpgsql as $$
begin
  new.created_time := greatest(new.created_time, (
    select max(created_time) + interval '1 millisecond' from talvo_mindra.relation_links
    where relation_id = new.relation_id and from_page_id = new.from_page_id));
  return new;
end
$$;
create trigger time_relation_link before insert on talvo_mindra.relation_links
  for each row execute function talvo_mindra.time_relation_link();

-- Both sides of a two-way relation show the same links, whichever side changed them.
create function talvo_mindra.mirror_relation_link() returns trigger
language plpgsql as $$
declare
  link record;
  other text;
begin
  link := case tg_op when 'DELETE' then old else new end;
  select reverse.id into other
    from talvo_mindra.relations own
    join talvo_mindra.relations reverse
      on reverse.from_database_id = own.to_database_id and reverse.from_property_id = own.to_property_id
     and reverse.to_database_id = own.from_database_id and reverse.to_property_id = own.from_property_id
    where own.id = link.relation_id;
  if other is null then
    return null;
  end if;
  if tg_op = 'DELETE' then
    delete from talvo_mindra.relation_links
      where relation_id = other and from_page_id = link.to_page_id and to_page_id = link.from_page_id;
  else
    insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
      values (other, link.to_page_id, link.from_page_id)
      on conflict (relation_id, from_page_id, to_page_id) do nothing;
  end if;
  return null;
end
$$;
create trigger mirror_relation_link after insert or delete on talvo_mindra.relation_links
  for each row execute function talvo_mindra.mirror_relation_link();

create table talvo_mindra.formula_cache (
  page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  property_id text not null,
  value jsonb,
  computed_at timestamptz(3) not null default now(),
  expires_at timestamptz(3),
  primary key (page_id, property_id)
);

create table talvo_mindra.rollup_cache (
  page_id text not null references talvo_mindra.blocks (id) on delete cascade,
  property_id text not null,
  value jsonb,
  function_type text,
  computed_at timestamptz(3) not null default now(),
  expires_at timestamptz(3),
  computation_time_ms double precision,
  total_related_pages integer,
  processed_pages integer,
  primary key (page_id, property_id)
);

create table talvo_mindra.database_automations (
  id text primary key default gen_random_uuid()::text,
  database_id text not null references talvo_mindra.blocks (id) on delete cascade,
  name text not null default 'Untitled automation',
  description text not null default '',
  status text not null default 'paused',
  trigger_match text not null default 'any',
  scope jsonb not null default '{"type": "database", "view_id": null}',
  triggers jsonb not null default '[]',
  conditions jsonb not null default '{"type": "group", "operator": "and", "rules": []}',
  actions jsonb not null default '[]',
  variables jsonb not null default '[]',
  metadata jsonb not null default '{"version": 1}',
  -- What a newer client stores besides.
  further jsonb not null default '{}',
  execution_enabled boolean not null default false,
  next_run_at timestamptz(3),
  created_by uuid not null default auth.uid(),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index database_automations_database on talvo_mindra.database_automations (database_id, created_at);
create index database_automations_due on talvo_mindra.database_automations (next_run_at) where execution_enabled;

create table talvo_mindra.automation_runs (
  id text primary key default gen_random_uuid()::text,
  automation_id text not null references talvo_mindra.database_automations (id) on delete cascade,
  block_id text references talvo_mindra.blocks (id) on delete set null,
  status text not null default 'queued',
  error text,
  result jsonb not null default '{}',
  created_at timestamptz(3) not null default now(),
  finished_at timestamptz(3)
);
create index automation_runs_latest on talvo_mindra.automation_runs (automation_id, created_at desc);
create index automation_runs_block on talvo_mindra.automation_runs (block_id) where block_id is not null;

-- Whoever may read and write the database may read and write what belongs to it: the inner query on `blocks` is
-- answered under the rules of that table.
alter table talvo_mindra.database_schemas enable row level security;
create policy with_database on talvo_mindra.database_schemas to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = database_schemas.database_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = database_schemas.database_id));

alter table talvo_mindra.database_views enable row level security;
create policy with_database on talvo_mindra.database_views to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = database_views.database_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = database_views.database_id));

alter table talvo_mindra.relations enable row level security;
create policy with_database on talvo_mindra.relations to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = relations.from_database_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = relations.from_database_id)
    and exists (select from talvo_mindra.blocks block where block.id = relations.to_database_id));

alter table talvo_mindra.relation_links enable row level security;
create policy with_row on talvo_mindra.relation_links to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = relation_links.from_page_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = relation_links.from_page_id)
    and exists (select from talvo_mindra.blocks block where block.id = relation_links.to_page_id)
    and exists (select from talvo_mindra.relations relation where relation.id = relation_links.relation_id));

alter table talvo_mindra.formula_cache enable row level security;
create policy with_row on talvo_mindra.formula_cache to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = formula_cache.page_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = formula_cache.page_id));

alter table talvo_mindra.rollup_cache enable row level security;
create policy with_row on talvo_mindra.rollup_cache to authenticated
  using (exists (select from talvo_mindra.blocks block where block.id = rollup_cache.page_id))
  with check (exists (select from talvo_mindra.blocks block where block.id = rollup_cache.page_id));

alter table talvo_mindra.database_automations enable row level security;
create policy own on talvo_mindra.database_automations to authenticated
  using (created_by = (select auth.uid()))
  with check (created_by = (select auth.uid())
    and exists (select from talvo_mindra.blocks block where block.id = database_automations.database_id));

-- Runs are written by the server alone.
alter table talvo_mindra.automation_runs enable row level security;
create policy read_own on talvo_mindra.automation_runs for select to authenticated
  using (exists (select from talvo_mindra.database_automations automation where automation.id = automation_runs.automation_id));
