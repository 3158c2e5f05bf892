-- These records are read many at once: by every query of their database, by jobs that serve every account, and profiles
-- by everybody. One request could store megabytes in each.
create schema sizes;

-- A record from before this limit can still be changed, as long as it does not grow. What the server itself changes, such
-- as the next time of a reminder, always passes: the job that does so serves every account, and must not fail.
create function sizes.check_record() returns trigger
language plpgsql set search_path = '' as $$
begin
  if length(new::text) > tg_argv[0]::int
    and (tg_op = 'INSERT' or (current_user = 'authenticated' and length(new::text) > length(old::text))) then
    raise exception 'This is too long to be stored.';
  end if;
  return null;
end
$$;

create trigger check_size after insert or update on talvo_mindra.profiles
  for each row execute function sizes.check_record('20000');
create trigger check_size after insert or update on talvo_mindra.notification_devices
  for each row execute function sizes.check_record('20000');
create trigger check_size after insert or update on talvo_mindra.reminders
  for each row execute function sizes.check_record('100000');
create trigger check_size after insert or update on talvo_mindra.database_views
  for each row execute function sizes.check_record('1000000');
create trigger check_size after insert or update on talvo_mindra.database_automations
  for each row execute function sizes.check_record('1000000');

create function sizes.check_properties() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- Old ones that hold more can still be changed, and shortened one after the other.
  if tg_op = 'UPDATE' then
    if (select sum(length(property_config::text) + length(property_name)) from written)
      <= (select sum(length(property_config::text) + length(property_name)) from replaced) then
      return null;
    end if;
  end if;
  if exists (select from talvo_mindra.database_schemas
      where database_id in (select database_id from written)
      group by database_id having sum(length(property_config::text) + length(property_name) + 1000) > 8000000) then
    raise exception 'The properties of this database hold too much. Use fewer, or shorten their options and formulas.';
  end if;
  return null;
end
$$;

create trigger check_size_of_new after insert on talvo_mindra.database_schemas
  referencing new table as written for each statement execute function sizes.check_properties();
create trigger check_size_of_changed after update on talvo_mindra.database_schemas
  referencing old table as replaced new table as written for each statement execute function sizes.check_properties();
