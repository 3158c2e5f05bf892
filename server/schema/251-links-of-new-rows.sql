-- A copied row, or one added to a group, gets its links right after it is stored. Automations that watch the relation ran
-- as if somebody had edited the row.
create or replace function automations.queue_relation_runs() returns trigger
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
      -- A row that is stored together with its links, such as one from a template, is not edited by them.
      and edited.xmin <> pg_current_xact_id()::xid
      -- Nor is one whose links follow in a request that names it as new.
      and edited.id is distinct from current_setting('talvo_mindra.new_row', true)
    order by edited.created_at), false);
  return null;
end
$$;
