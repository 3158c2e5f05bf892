-- Reminders of dated tasks, and the devices that show them.

create table talvo_mindra.reminders (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  target_block_id text references talvo_mindra.blocks (id) on delete cascade,
  source_property_id text,
  due_at timestamptz(3) not null,
  remind_at timestamptz(3) not null,
  timezone text not null default 'UTC',
  channel text not null default 'in_app',
  -- "scheduled" until it was shown for the last time, then "sent"; "dismissed" and "cancelled" by the user.
  status text not null default 'scheduled',
  title text not null default '',
  message text not null default '',
  -- JSON text, as the client wrote it.
  recurrence_rule text,
  metadata jsonb not null default '{}',
  -- When the current occurrence was first handed to a device.
  sent_at timestamptz(3),
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);
create index reminders_due on talvo_mindra.reminders (user_id, remind_at) where status = 'scheduled';
create index reminders_target on talvo_mindra.reminders (target_block_id);

create table talvo_mindra.notification_devices (
  id text primary key default gen_random_uuid()::text,
  user_id uuid not null default auth.uid(),
  device_id text not null,
  platform text not null default 'web',
  enabled boolean not null default true,
  timezone text not null default 'UTC',
  app_version text,
  user_agent text,
  capabilities jsonb not null default '[]',
  channels jsonb not null default '["in_app"]',
  notification_permission text not null default 'default',
  metadata jsonb not null default '{}',
  push_subscription jsonb,
  push_token text,
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  unique (user_id, device_id)
);

alter table talvo_mindra.reminders enable row level security;
create policy own on talvo_mindra.reminders to authenticated
  using (user_id = (select auth.uid()))
  with check (user_id = (select auth.uid()) and (target_block_id is null
    or exists (select from talvo_mindra.blocks block where block.id = reminders.target_block_id)));

alter table talvo_mindra.notification_devices enable row level security;
create policy own on talvo_mindra.notification_devices to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));
