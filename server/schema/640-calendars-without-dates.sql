-- Calendars and timelines of databases without a date were set to the time when each page was made. Without a setting they
-- show the same, and take the first date that is added.
alter table talvo_mindra.database_views disable trigger user;
update talvo_mindra.database_views view
  set format = format || (
    select jsonb_object_agg(key, null)
    from unnest(array['date_property', 'start_date_property', 'end_date_property']) key where format ? key)
  where view_type in ('calendar', 'timeline')
    and exists (
      select from talvo_mindra.database_schemas made
      where made.database_id = view.database_id and property_type = 'created_time'
        and property_id = format ->> case view_type when 'calendar' then 'date_property' else 'start_date_property' end)
    and not exists (
      select from talvo_mindra.database_schemas date
      where date.database_id = view.database_id and property_type = 'date');
alter table talvo_mindra.database_views enable trigger user;
