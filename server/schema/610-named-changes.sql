-- The names that requests gave the changes they made. A request that is sent again because its answer got lost has the same
-- name, and changes nothing. Those of different accounts have nothing to do with each other.
create table talvo_mindra.named_changes (
  user_id uuid not null default auth.uid(),
  name text not null check (length(name) <= 200),
  noted_at timestamptz(3) not null default now(),
  primary key (user_id, name)
);
alter table talvo_mindra.named_changes enable row level security;
create policy own on talvo_mindra.named_changes to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

-- Notes the name of what this transaction has changed. A second one of the same name waits for the first, and fails. So does
-- one that finds nothing to do any more, or was replaced by this one and arrives late.
create function talvo_mindra.note_change(change text, replaced text[]) returns void
language plpgsql set search_path = '' as $$
begin
  if pg_current_xact_id_if_assigned() is not null then
    insert into talvo_mindra.named_changes (name) values (change);
    insert into talvo_mindra.named_changes (name) select unnest(replaced) on conflict do nothing;
  elsif exists (select from talvo_mindra.named_changes where user_id = auth.uid() and name = change) then
    raise unique_violation;
  end if;
end
$$;
