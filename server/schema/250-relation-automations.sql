-- The links of a relation are not among the values of its row, so an automation that watches a relation never ran.

-- Queues the runs that changed rows trigger: what `queue_runs` did before for changed values only.
create function automations.queue_changes(changes automations.change[], is_new boolean) returns void
language plpgsql set search_path = '' set enable_nestloop = off as $$
declare
  batch automations.batches;
  first_sequence bigint;
  row_count int;
  runs_left int := 100;
  due timestamptz;
begin
  if coalesce(cardinality(changes), 0) = 0 then
    return;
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
        lateral (select case when is_new
          and (automation.conditions #> '{rules,0}' is not null or automation.actions::text like '%{{%')
          then interval '10 seconds' else interval '0' end as delay) waiting
      where automation.execution_enabled and coalesce(kind.created_by, automation.created_by) = automation.created_by
        and automations.is_triggered(automation.triggers, automation.trigger_match,
          case when not is_new then '{}'::jsonb end, kind.edited)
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
end
$$;

create or replace function automations.queue_runs() returns trigger
language plpgsql security definer set search_path = '' set enable_nestloop = off as $$
declare
  watched text[];
  changes automations.change[];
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
  perform automations.queue_changes(changes, tg_op = 'INSERT');
  return null;
end
$$;

create function automations.queue_relation_runs() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  -- The properties that show the changed links and are watched.
  sides jsonb;
begin
  if current_setting('talvo_mindra.automation_run', true) <> ''
    or not exists (select from talvo_mindra.database_automations where execution_enabled) then
    return null;
  end if;

  select jsonb_agg(side) into sides from (
    select own.id as relation_id, shown.*
    from talvo_mindra.relations own
      left join talvo_mindra.relations reverse
        on reverse.from_database_id = own.to_database_id and reverse.from_property_id = own.to_property_id
       and reverse.to_database_id = own.from_database_id and reverse.to_property_id = own.from_property_id,
      lateral (values (own.from_database_id, own.from_property_id, false),
        (reverse.from_database_id, reverse.from_property_id, true)) as shown (database_id, property_id, is_reverse)
    where own.id in (select relation_id from changed_links) and exists (
      select from talvo_mindra.database_automations automation
      where execution_enabled and automation.database_id = shown.database_id
        and triggers @> jsonb_build_array(jsonb_build_object(
          'type', 'property_edited', 'config', jsonb_build_object('property_id', shown.property_id))))
  ) side;
  if sides is null then
    return null;
  end if;

  perform automations.queue_changes(array(
    select (edited.id, edited.database_id, edited.created_by, links.properties)::automations.change
    from (
      select case when is_reverse then to_page_id else from_page_id end as row_id,
        jsonb_object_agg(property_id, true) as properties
      from changed_links join jsonb_to_recordset(sides) as side (relation_id text, property_id text, is_reverse boolean)
        using (relation_id)
      group by row_id
    ) links join talvo_mindra.blocks edited on edited.id = links.row_id
    where edited.type = 'database_row' and coalesce(edited.properties #>> '{metadata,is_template}', '') <> 'true'
      -- A row that is stored together with its links, such as one from a template, is not edited by them. Links that
      -- the client adds in a later request count as edits.
      and edited.xmin <> pg_current_xact_id()::xid
    order by edited.created_at), false);
  return null;
end
$$;

-- Only what somebody links or unlinks: links that mirror others, or go with their rows, are changed by triggers.
create trigger queue_automations_on_insert after insert on talvo_mindra.relation_links
  referencing new table as changed_links for each statement
  when (pg_trigger_depth() = 0) execute function automations.queue_relation_runs();
create trigger queue_automations_on_delete after delete on talvo_mindra.relation_links
  referencing old table as changed_links for each statement
  when (pg_trigger_depth() = 0) execute function automations.queue_relation_runs();
