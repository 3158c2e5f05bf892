-- A thousand new rows with fifty automations made fifty thousand runs in one transaction, and every save waited for
-- seconds. Now such a change queues its first runs and a batch, from which the job makes the others, a few at a time.
create table automations.batches (
  id bigint generated always as identity primary key,
  owner uuid not null,
  automation_ids text[] not null,
  -- The rows whose runs are still to be made follow the first `done`.
  block_ids text[] not null,
  done int not null,
  created_at timestamptz(3) not null default now(),
  due_at timestamptz(3) not null,
  -- The place of the first changed row in the order of all runs. The runs of a row share one: the older automation
  -- comes first.
  sequence bigint not null
);
alter table automations.batches alter block_ids set storage external;

-- Queues the runs of a batch's next rows.
create function automations.make_runs(batch automations.batches, row_count int) returns void
language sql as $$
  -- A deletion waits for the end of this transaction, as it does for every reference.
  with kept as (
    select id from talvo_mindra.blocks where id = any (batch.block_ids[batch.done + 1:batch.done + row_count]) for key share
  ), automation as (
    select id from talvo_mindra.database_automations where id = any (batch.automation_ids) for key share
  )
  insert into talvo_mindra.automation_runs (automation_id, block_id, created_at, due_at, sequence) overriding system value
  -- The run of a deleted row has none, and says so in the history.
  select automation.id, kept.id, batch.created_at, batch.due_at, batch.sequence + batch.done + changed.place - 1
  from unnest(batch.block_ids[batch.done + 1:batch.done + row_count]) with ordinality as changed (id, place)
    left join kept using (id) cross join automation
  order by changed.place
$$;

create function automations.continue_batch(batch_id bigint, run_count int) returns void
language plpgsql as $$
declare
  batch automations.batches;
  row_count int;
begin
  select * into batch from automations.batches where id = batch_id for update;
  if batch.id is null then
    return;
  end if;
  row_count := greatest(1, run_count / cardinality(batch.automation_ids));
  perform automations.make_runs(batch, row_count);
  if batch.done + row_count < cardinality(batch.block_ids) then
    update automations.batches set done = done + row_count where id = batch_id;
  else
    delete from automations.batches where id = batch_id;
  end if;
end
$$;

create type automations.change as (block_id text, database_id text, created_by uuid, edited jsonb);

-- Which of the properties differ, as keys. `earlier` is null for a new row.
create function automations.edited_properties(watched text[], earlier jsonb, later jsonb) returns jsonb
language sql immutable as $$
  select coalesce(jsonb_object_agg(property, true), '{}') from unnest(watched) property
  where nullif(earlier -> property, 'null') is distinct from nullif(later -> property, 'null')
$$;

create or replace function automations.queue_runs() returns trigger
language plpgsql security definer set search_path = '' set enable_nestloop = off as $$
declare
  watched text[];
  changes automations.change[];
  batch automations.batches;
  first_sequence bigint;
  row_count int;
  runs_left int := 100;
  due timestamptz;
begin
  -- What an automation changes triggers no automation.
  if current_setting('talvo_mindra.automation_run', true) <> ''
    or not exists (select from talvo_mindra.database_automations where execution_enabled) then
    return null;
  end if;

  select array_agg(distinct entry #>> '{config,property_id}') into watched
  from talvo_mindra.database_automations automation,
    jsonb_array_elements(case jsonb_typeof(triggers) when 'array' then triggers else '[]' end) entry
  where execution_enabled and database_id in (select database_id from new_rows)
    and entry ->> 'type' = 'property_edited' and (tg_op = 'UPDATE' or trigger_match = 'all');

  if tg_op = 'INSERT' then
    changes := array(
      select (later.id, later.database_id, later.created_by, case when watched is null then '{}'
        else automations.edited_properties(watched, null, later.properties) end)::automations.change
      from new_rows later
      where later.type = 'database_row' and coalesce(later.properties #>> '{metadata,is_template}', '') <> 'true'
      order by later.created_at);
  elsif watched is not null then
    changes := array(
      select (later.id, later.database_id, later.created_by,
        automations.edited_properties(watched, earlier.properties, later.properties))::automations.change
      from new_rows later join old_rows earlier using (id)
      where later.type = 'database_row' and coalesce(later.properties #>> '{metadata,is_template}', '') <> 'true'
      order by later.created_at);
  end if;
  if coalesce(cardinality(changes), 0) = 0 then
    return null;
  end if;
  select min(nextval('talvo_mindra.automation_runs_sequence_seq')) into first_sequence
  from generate_series(1, cardinality(changes));

  for batch in
    -- Rows changed together differ in few ways, so the triggers are tested once for each way.
    with kind as (
      select distinct database_id, created_by, edited from unnest(changes) change
    ), fired as (
      select kind.*, automation.created_by as owner, array_agg(automation.id order by automation.id) as automation_ids,
        now() + delay as due_at
      from kind join talvo_mindra.database_automations automation using (database_id),
        -- A row starts blank: a rule that reads its values gives its author a moment to type them.
        lateral (select case when tg_op = 'INSERT'
          and (automation.conditions #> '{rules,0}' is not null or automation.actions::text like '%{{%')
          then interval '10 seconds' else interval '0' end as delay) waiting
      where automation.execution_enabled and coalesce(kind.created_by, automation.created_by) = automation.created_by
        and automations.is_triggered(automation.triggers, automation.trigger_match,
          case tg_op when 'UPDATE' then '{}'::jsonb end, kind.edited)
      group by kind.database_id, kind.created_by, kind.edited, automation.created_by, delay
    ), placed as (
      select owner, due_at, automation_ids, change.block_id, change.place,
        row_number() over (partition by owner, due_at order by change.place)
          - row_number() over (partition by owner, due_at, automation_ids order by change.place) as stretch
      from unnest(changes) with ordinality as change (block_id, database_id, created_by, edited, place)
        join fired on fired.database_id = change.database_id and fired.edited = change.edited
          and fired.created_by is not distinct from change.created_by
    )
    -- Neighbors with the same automations make one batch, so that each automation keeps the order of the rows.
    select null, owner, automation_ids, array_agg(block_id order by place), 0, now(), due_at,
      first_sequence + min(place) - 1
    from placed group by owner, due_at, automation_ids, stretch order by min(place)
  loop
    row_count := least(cardinality(batch.block_ids), runs_left / cardinality(batch.automation_ids));
    if row_count > 0 then
      perform automations.make_runs(batch, row_count);
      runs_left := runs_left - row_count * cardinality(batch.automation_ids);
    end if;
    if row_count < cardinality(batch.block_ids) then
      insert into automations.batches (owner, automation_ids, block_ids, done, due_at, sequence)
      values (batch.owner, batch.automation_ids, batch.block_ids, row_count, batch.due_at, batch.sequence);
    end if;
    due := least(due, batch.due_at);
  end loop;

  if due is not null then
    perform jobs.enqueue('database-automations', '{}', 'recurring', case when due > now() + interval '1 second' then due end);
  end if;
  return null;
end
$$;
