-- Whoever takes an account back ends its sessions first, and then the keys and devices that were made in them. Making one
-- holds its session until it is stored, so none can slip in between.
create function talvo_mindra.require_session() returns trigger
  language plpgsql security definer set search_path = ''
  as $$
declare
  -- Background work has none.
  session uuid := auth.jwt() ->> 'session_id';
begin
  if session is not null then
    perform from auth.sessions where id = session for key share;
    if not found then
      raise insufficient_privilege using message = 'This session has ended. Please sign in again.';
    end if;
  end if;
  return new;
end
$$;
create trigger require_session before insert or update on talvo_mindra.api_keys
  for each row execute function talvo_mindra.require_session();
create trigger require_session before insert or update on talvo_mindra.user_api_keys
  for each row execute function talvo_mindra.require_session();
create trigger require_session before insert or update on talvo_mindra.notification_devices
  for each row execute function talvo_mindra.require_session();

-- The device that an account is taken back on goes on being reminded.
alter table talvo_mindra.notification_devices add column session_id uuid;
create function talvo_mindra.note_session() returns trigger
  language plpgsql
  as $$
begin
  new.session_id := coalesce((auth.jwt() ->> 'session_id')::uuid, new.session_id);
  return new;
end
$$;
create trigger note_session before insert or update on talvo_mindra.notification_devices
  for each row execute function talvo_mindra.note_session();

-- Browsers in which somebody has signed in to an account: a stranger's wrong guesses do not keep them out.
create table auth.known_devices (
  user_id uuid not null references auth.users (id) on delete cascade,
  fingerprint text not null,
  signed_in_at timestamptz not null,
  primary key (user_id, fingerprint)
);
