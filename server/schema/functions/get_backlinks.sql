-- The pages that point at a page: by a mention, a relation, or a block that links to it. A window that closes right after
-- the text of a mention was deleted leaves the mention behind, so the text of its page must still hold it. A mention is
-- stored shortly before its text: new ones count at once.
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
    union all
    select holder.id, holder.block, 'link'
      from (
        -- Reading a long text as JSON takes everybody's time, so only one that names the page in this way is.
        select id, case when position('"page_id":' || to_json(get_backlinks.target_page_id)::text in content) > 0
            or position('"page_id": ' || to_json(get_backlinks.target_page_id)::text in content) > 0
            then talvo_mindra.link_in_text(content, get_backlinks.target_page_id) end as block
          from talvo_mindra.blocks where position('"page_link"' in content) > 0
      ) holder
      where holder.block is not null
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
