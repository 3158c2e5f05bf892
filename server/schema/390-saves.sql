-- Each save of a page's text has a name: its window, and which of the window's saves it is. The page keeps the last one of
-- each window, the latest first. So a window whose answer got lost knows whether its words are stored.
alter table talvo_mindra.blocks add column saves jsonb;

-- Scripts, templates and other pages that show the same synced block write without a name. Open windows know by this one
-- that there is another text.
create function talvo_mindra.name_save() returns trigger
language plpgsql as $$
begin
  new.saves := jsonb_build_array(jsonb_build_array('', (extract(epoch from clock_timestamp()) * 1000000)::bigint))
    || coalesce(jsonb_path_query_array(old.saves, 'strict $[*] ? (@[0] != "")', silent => true), '[]');
  return new;
end
$$;
-- After all others, which may still change the text.
create trigger zz_name_save before update on talvo_mindra.blocks for each row
  when (old.saves is not distinct from new.saves and old.content is distinct from new.content)
  execute function talvo_mindra.name_save();
