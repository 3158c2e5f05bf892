-- Whether the caller looks after this server. Reads the caller's own membership, nothing more. An API key acts as its
-- owner, but never with an operator's rights.
create or replace function talvo_mindra.is_operator() returns boolean
language sql stable as $$
  select auth.jwt() ->> 'api_key_id' is null and exists (select from shared.app_memberships
    where user_id = auth.uid()::text and app_id = 'talvo_mindra' and status = 'active' and role in ('owner', 'admin'))
$$;
