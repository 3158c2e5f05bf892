-- Its plan is kept from the first call, which usually changes one row. Pairing the old and the new rows with a nested loop
-- would then take time with the square of their number.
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
