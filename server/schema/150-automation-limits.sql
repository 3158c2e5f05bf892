-- Every change of a row tests each trigger of each active automation, so their numbers are bounded, whichever way
-- they are saved. An automation from before these limits can still be paused, shortened and deleted.
create function automations.check_limits() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if not new.execution_enabled then
    return new;
  end if;
  if tg_op = 'UPDATE' and old.execution_enabled and (old.database_id, old.triggers, old.conditions, old.actions)
    = (new.database_id, new.triggers, new.conditions, new.actions) then
    return new;
  end if;
  if jsonb_typeof(new.triggers) = 'array' and new.triggers -> 25 is not null then
    raise exception 'An automation can have at most 25 triggers.';
  end if;
  if jsonb_typeof(new.actions) = 'array' and new.actions -> 50 is not null then
    raise exception 'An automation can have at most 50 actions.';
  end if;
  if length(new.triggers::text) + length(new.conditions::text) + length(new.actions::text) > 100000 then
    raise exception 'This automation is too long.';
  end if;
  if tg_op = 'INSERT' or not old.execution_enabled or old.database_id <> new.database_id then
    perform pg_advisory_xact_lock(hashtextextended('automations of ' || new.database_id, 0));
    if (select count(*) from talvo_mindra.database_automations other
        where other.database_id = new.database_id and other.created_by = new.created_by
          and other.execution_enabled and other.id <> new.id) >= 50 then
      raise exception 'A database can have at most 50 active automations.';
    end if;
  end if;
  return new;
end
$$;

create trigger check_limits
  before insert or update of execution_enabled, database_id, triggers, conditions, actions
  on talvo_mindra.database_automations for each row execute function automations.check_limits();

-- Accounts take turns, so the queue is read for each automation.
create index automation_runs_waiting on talvo_mindra.automation_runs (automation_id, sequence) where status = 'queued';
