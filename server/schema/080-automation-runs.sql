-- A row change queues the runs that it triggers in its own transaction, so that none is lost and none is made up.

alter table talvo_mindra.database_automations add column activated_at timestamptz(3);
alter table talvo_mindra.automation_runs
  add column due_at timestamptz(3) not null default now(),
  -- Tells a scheduled run from one whose row has been deleted.
  add column is_scheduled boolean not null default false,
  add column sequence bigint generated always as identity;
create index automation_runs_queued on talvo_mindra.automation_runs (sequence) where status = 'queued';

-- The server names the run in this setting while it carries it out with the owner's rights.
create policy finish_own on talvo_mindra.automation_runs for update to authenticated
  using (id = current_setting('talvo_mindra.automation_run', true));

-- Not in a schema whose functions clients can call.
create schema automations;

-- Whether a change fires an automation's triggers. `earlier` is null for a new row.
create function automations.is_triggered(triggers jsonb, trigger_match text, earlier jsonb, later jsonb) returns boolean
language sql immutable as $$
  select coalesce(case trigger_match when 'all' then bool_and(fires) else bool_or(fires) end, false)
  from (
    select case entry ->> 'type'
      when 'page_added' then earlier is null
      -- The values that a new row starts with are no edits, except that "added and has a value" must be able to hold.
      when 'property_edited' then (earlier is not null or trigger_match = 'all')
        and nullif(earlier -> (entry #>> '{config,property_id}'), 'null')
          is distinct from nullif(later -> (entry #>> '{config,property_id}'), 'null')
      else false end as fires
    from jsonb_array_elements(case jsonb_typeof(triggers) when 'array' then triggers else '[]' end) entry
  ) tested
$$;

create function automations.queue_runs() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  due timestamptz;
begin
  -- What an automation changes triggers no automation.
  if current_setting('talvo_mindra.automation_run', true) <> ''
    or not exists (select from talvo_mindra.database_automations where execution_enabled) then
    return null;
  end if;

  if tg_op = 'INSERT' then
    with queued as (
      insert into talvo_mindra.automation_runs (automation_id, block_id, due_at)
      -- A row starts blank: a rule that reads its values gives its author a moment to type them.
      select automation.id, later.id, now() + case
        when automation.conditions #> '{rules,0}' is not null or automation.actions::text like '%{{%'
        then interval '10 seconds' else interval '0' end
      from new_rows later
      join talvo_mindra.database_automations automation on automation.database_id = later.database_id
      where automation.execution_enabled and later.type = 'database_row'
        and coalesce(later.created_by, automation.created_by) = automation.created_by
        and coalesce(later.properties #>> '{metadata,is_template}', '') <> 'true'
        and automations.is_triggered(automation.triggers, automation.trigger_match, null, later.properties)
      order by later.created_at
      returning due_at)
    select min(due_at) into due from queued;
  else
    with queued as (
      insert into talvo_mindra.automation_runs (automation_id, block_id)
      select automation.id, later.id
      from new_rows later
      join old_rows earlier using (id)
      join talvo_mindra.database_automations automation on automation.database_id = later.database_id
      where automation.execution_enabled and later.type = 'database_row'
        and coalesce(later.created_by, automation.created_by) = automation.created_by
        and coalesce(later.properties #>> '{metadata,is_template}', '') <> 'true'
        and automations.is_triggered(automation.triggers, automation.trigger_match, earlier.properties, later.properties)
      returning due_at)
    select min(due_at) into due from queued;
  end if;

  if due is not null then
    perform jobs.enqueue('database-automations', '{}', 'recurring', case when due > now() + interval '1 second' then due end);
  end if;
  return null;
end
$$;

create trigger queue_automations_on_insert after insert on talvo_mindra.blocks
  referencing new table as new_rows for each statement execute function automations.queue_runs();
create trigger queue_automations_on_update after update on talvo_mindra.blocks
  referencing old table as old_rows new table as new_rows for each statement execute function automations.queue_runs();
