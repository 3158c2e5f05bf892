-- As before, without mentions that the text of their page no longer holds: a window that closes right after such a text
-- was deleted leaves the mention behind. A mention is stored shortly before its text, so new ones count at once.
create or replace function talvo_mindra.get_backlinks(target_page_id text)
returns table (source_page_id text, source_block_id text, source_page_title text, source_page_icon text, link_type text)
language sql stable as $$
  with links as (
    select mention.source_page_id as page, mention.source_block_id as block, 'mention' as kind
      from talvo_mindra.mentions mention
      where mention.target_id = get_backlinks.target_page_id
        and (mention.created_at > now() - interval '30 seconds' or exists (
          select from talvo_mindra.blocks source
          where source.id = mention.source_page_id and (source.content is null
            or position(mention.target_id in source.content) > 0
            or position(coalesce(mention.display_text, '') in source.content) > 0)))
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
