-- A foreign key sees every row, so by itself it lets a recording name somebody else's page.
create policy with_own_page on talvo_mindra.recordings as restrictive to authenticated
  using (true)
  with check (page_id is null or exists (select from talvo_mindra.blocks page where page.id = recordings.page_id));
