-- Work that runs without a request. A row is one run that is waiting, or that one process has claimed.
create schema jobs;
grant usage on schema jobs to authenticated, service_role;

create table jobs.queue (
  id bigint generated always as identity primary key,
  name text not null,
  key text,
  payload jsonb not null default '{}',
  run_at timestamptz not null,
  attempts int not null default 0,
  claimed_by uuid,
  claimed_until timestamptz
);
create index queue_due on jobs.queue (name, run_at, id);
create index queue_key on jobs.queue (name, key) where key is not null;

-- Adds a run in the caller's transaction; the runners wake when that commits. A waiting run with the same name and key
-- is reused: it takes the new payload and the earlier of both times.
create function jobs.enqueue(job text, job_payload jsonb default '{}', job_key text default null, due timestamptz default null)
  returns void
  language plpgsql security definer set search_path = ''
  as $$
begin
  due := coalesce(due, 'epoch');
  update jobs.queue set payload = job_payload, run_at = least(run_at, due), attempts = 0
  where id = (select id from jobs.queue where name = job and key = job_key and claimed_by is null
              limit 1 for update skip locked);
  if not found then
    insert into jobs.queue (name, key, payload, run_at) values (job, job_key, job_payload, due);
  end if;
  perform notices.append('{"schema": "jobs", "table": "queue", "type": "INSERT", "record": null, "old": null}');
end
$$;
grant execute on function jobs.enqueue to authenticated, service_role;
