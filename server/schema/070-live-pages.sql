-- Titles as plain text, whichever form they are stored in, and the pages that are not in the trash.

alter table talvo_mindra.blocks add column title_text text generated always as
  (left(talvo_mindra.title_text(properties -> 'title'), 2000)) stored;

-- A page goes to the trash with any of its ancestors, though only that ancestor is marked.
create view talvo_mindra.live_pages with (security_invoker = true) as
  with recursive gone as (
    select id from talvo_mindra.blocks where (in_trash or archived) and type in ('page', 'database', 'database_row')
    union
    select child.id from talvo_mindra.blocks child join gone on child.parent_id = gone.id
      where child.type in ('page', 'database', 'database_row')
  )
  select id, type, properties, icon, title_text, created_by, created_at, updated_at
  from talvo_mindra.blocks
  where type in ('page', 'database', 'database_row') and id not in (select id from gone);

-- As before, without the pages below a page in the trash.
create or replace function talvo_mindra.get_backlinks(target_page_id text)
returns table (source_page_id text, source_block_id text, source_page_title text, source_page_icon text, link_type text)
language sql stable as $$
  with links as (
    select mention.source_page_id as page, mention.source_block_id as block, 'mention' as kind
      from talvo_mindra.mentions mention
      where mention.target_id = get_backlinks.target_page_id
    union all
    select link.from_page_id, link.from_page_id, 'relation'
      from talvo_mindra.relation_links link
      where link.to_page_id = get_backlinks.target_page_id
    union all
    select block.parent_id, block.id, 'link'
      from talvo_mindra.blocks block
      where block.type = 'page_link' and block.properties ->> 'page_id' = get_backlinks.target_page_id
  ), sources as (
    select page, min(block) as block, kind from links group by page, kind
  )
  select sources.page, sources.block, coalesce(
      talvo_mindra.title_text(coalesce(page.properties -> 'title', page.properties -> 'Name', page.properties -> 'name')), ''),
    coalesce(page.icon #>> '{}', page.properties ->> 'icon', page.properties #>> '{metadata,icon}', ''), sources.kind
  from sources join talvo_mindra.live_pages page on page.id = sources.page
  where page.id <> get_backlinks.target_page_id
  order by page.updated_at desc, sources.kind
$$;
