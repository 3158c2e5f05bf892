-- With several processes on one database, each transaction leaves its change notices here for all of them to read.
create table notices.log (
  id bigint generated always as identity,
  transaction_id xid8 not null default pg_current_xact_id(),
  committed_at timestamptz not null default clock_timestamp(),
  notices text not null
);
create index log_transaction on notices.log (transaction_id);

-- Called last before the commit, while the changed rows are locked: the changes of one row are numbered in order.
create function notices.publish() returns boolean
  language plpgsql security definer set search_path = ''
  as $$
declare
  pending text := notices.pending();
begin
  if coalesce(pending, '') = '' then
    return false;
  end if;
  insert into notices.log (notices) values (pending);
  return true;
end
$$;
grant execute on function notices.publish to anon, authenticated, service_role;

-- How often something that may be guessed or abused was tried lately, counted for all processes together.
create table auth.attempts (
  fingerprint text primary key,
  count int not null,
  resets_at timestamptz not null
);
create index attempts_reset on auth.attempts (resets_at);
