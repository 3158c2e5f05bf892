-- The links of a relation are not among the values of its row. Those that come together with a new row belong to it, and
-- are no edit.
create or replace function automations.queue_relation_runs() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  -- The properties that show the changed links and are watched.
  sides jsonb;
  are_new boolean;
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

  foreach are_new in array case tg_op when 'INSERT' then array[false, true] else array[false] end loop
    perform automations.queue_changes(array(
      select (edited.id, edited.database_id, edited.created_by, case when are_new
        then automations.filled_properties(edited.id, edited.properties) || links.properties
        else links.properties end)::automations.change
      from (
        select case when is_reverse then to_page_id else from_page_id end as row_id,
          jsonb_object_agg(property_id, case when are_new then '"linked"'::jsonb else 'true' end) as properties
        from changed_links join jsonb_to_recordset(sides) as side (relation_id text, property_id text, is_reverse boolean)
          using (relation_id)
        group by row_id
      ) links join talvo_mindra.blocks edited on edited.id = links.row_id,
        -- A row's links are stored together with it, such as those from a template, or in a request that names it as new.
        lateral (select edited.xmin = pg_current_xact_id()::xid as is_just_stored,
          edited.id is not distinct from current_setting('talvo_mindra.new_row', true) as is_named) row_state
      where edited.type = 'database_row' and coalesce(edited.properties #>> '{metadata,is_template}', '') <> 'true'
        and case when are_new
          -- A template that is applied to an older row stores it, too.
          then is_named or is_just_stored and edited.created_at >= now() - interval '1 millisecond'
          else not is_named and not is_just_stored end
      order by edited.created_at), are_new);
  end loop;
  return null;
end
$$;
