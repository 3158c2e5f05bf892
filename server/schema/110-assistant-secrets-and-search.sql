-- A user sees that a credential exists and may remove it. Only the server reads or writes the secret itself.
revoke select, insert, update on talvo_mindra.provider_credentials from authenticated;
grant select (user_id, provider, auth_type, masked, account_id, created_at, updated_at)
  on talvo_mindra.provider_credentials to authenticated;
alter table talvo_mindra.provider_credentials add column refreshing_until timestamptz(3);

create table talvo_mindra.chatgpt_logins (
  id text primary key,
  user_id uuid not null,
  encrypted_details text not null,
  status text not null default 'pending' check (status in ('pending', 'finishing', 'completed')),
  expires_at timestamptz(3) not null
);
alter table talvo_mindra.chatgpt_logins enable row level security;
revoke all on talvo_mindra.chatgpt_logins from authenticated;

alter table talvo_mindra.mindra_chunks
  add column search tsvector generated always as (to_tsvector('english', content)) stored;
create index mindra_chunks_search on talvo_mindra.mindra_chunks using gin (search);
