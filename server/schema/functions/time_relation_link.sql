-- Lists of links are paged by their time, so the links of one row must not share one. A link belongs to whoever owns the
-- row that it starts from, so that nobody else's rights are looked up when it changes.
create or replace function talvo_mindra.time_relation_link() returns trigger
language plpgsql as $$
begin
  new.created_time := greatest(new.created_time, (
    select max(created_time) + interval '1 millisecond' from talvo_mindra.relation_links
    where relation_id = new.relation_id and from_page_id = new.from_page_id));
  new.created_by := (select created_by from talvo_mindra.blocks where id = new.from_page_id);
  return new;
end
$$;
