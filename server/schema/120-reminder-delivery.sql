-- The latest occurrence of each reminder that has fallen due. The reminder itself moves on at once, while the
-- occurrence waits here for every device of the user.
create table talvo_mindra.reminder_occurrences (
  reminder_id text primary key references talvo_mindra.reminders (id) on delete cascade,
  user_id uuid not null,
  due_at timestamptz(3) not null,
  remind_at timestamptz(3) not null,
  message text not null,
  -- When the first device fetched it, and when each device did, by device id.
  fetched_at timestamptz(3),
  fetched_by jsonb not null default '{}'
);
create index reminder_occurrences_user on talvo_mindra.reminder_occurrences (user_id);
create index reminders_next on talvo_mindra.reminders (remind_at) where status = 'scheduled';

alter table talvo_mindra.reminder_occurrences enable row level security;
create policy own on talvo_mindra.reminder_occurrences to authenticated
  using (user_id = (select auth.uid()))
  with check (user_id = (select auth.uid())
    and exists (select from talvo_mindra.reminders reminder where reminder.id = reminder_occurrences.reminder_id));

-- A date column that is deleted, or becomes another type, reminds of nothing any more.
create function talvo_mindra.cancel_column_reminders() returns trigger
language plpgsql as $$
begin
  if tg_op = 'DELETE' or new.property_type <> 'date' then
    update talvo_mindra.reminders set status = 'cancelled', updated_at = now()
    where source_property_id = old.property_id and status in ('scheduled', 'sent')
      and target_block_id in (select id from talvo_mindra.blocks where database_id = old.database_id);
  end if;
  return null;
end
$$;
create trigger cancel_column_reminders after delete or update of property_type on talvo_mindra.database_schemas
  for each row when (old.property_type = 'date') execute function talvo_mindra.cancel_column_reminders();

-- Columns that were deleted before this rule existed.
update talvo_mindra.reminders reminder set status = 'cancelled'
from talvo_mindra.blocks target
where target.id = reminder.target_block_id and reminder.status = 'scheduled'
  and reminder.metadata ->> 'source' = 'database_date_property' and target.database_id is not null
  and not exists (select from talvo_mindra.database_schemas property
                  where property.database_id = target.database_id and property.property_id = reminder.source_property_id);

-- The key pair with which this server signs push messages: one row, the private key encrypted.
create table talvo_mindra.push_keys (
  only_row boolean primary key default true check (only_row),
  public_key text not null,
  private_key text not null
);
alter table talvo_mindra.push_keys enable row level security;
