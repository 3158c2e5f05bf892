-- Whether a change fires an automation's triggers. `earlier` is null for a new row. In `later`, the relations whose links
-- have just completed a new row are "linked": what fires without them has fired when the row was stored.
create or replace function automations.is_triggered(triggers jsonb, trigger_match text, earlier jsonb, later jsonb) returns boolean
language sql immutable as $$
  select coalesce(case trigger_match when 'all' then bool_and(fires) else bool_or(fires) end
    and (not later @? '$.* ? (@ == "linked")'
      or trigger_match = 'all' and bool_or(type = 'page_added') and bool_or(later ->> property = 'linked')), false)
  from (
    select type, property, case type
      when 'page_added' then earlier is null
      -- The values that a new row starts with are no edits, except that "added and has a value" must be able to hold.
      when 'property_edited' then (earlier is not null or trigger_match = 'all')
        and nullif(earlier -> property, 'null') is distinct from nullif(later -> property, 'null')
      else false end as fires
    from jsonb_array_elements(case jsonb_typeof(triggers) when 'array' then triggers else '[]' end) entry,
      lateral (values (entry ->> 'type', entry #>> '{config,property_id}')) as trigger (type, property)
  ) tested
$$;
