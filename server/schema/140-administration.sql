-- An empty text stands for "no username", which any number of people may have.
alter table talvo_mindra.profiles drop constraint profiles_username_key;
create unique index profiles_username_key on talvo_mindra.profiles (username) where username <> '';

-- An API key acts as its owner, but never with an operator's rights.
create or replace function talvo_mindra.is_operator() returns boolean
language sql stable as $$
  select auth.jwt() ->> 'api_key_id' is null and exists (select from shared.app_memberships
    where user_id = auth.uid()::text and app_id = 'talvo_mindra' and status = 'active' and role in ('owner', 'admin'))
$$;

-- Only the server reads and writes these, so there is no policy.
create table talvo_mindra.latency_snapshots (
  id bigint generated always as identity primary key,
  recorded_at timestamptz(3) not null,
  milliseconds float8 not null
);
alter table talvo_mindra.latency_snapshots enable row level security;

create index app_business_metrics_type on talvo_mindra.app_business_metrics (event_type);
