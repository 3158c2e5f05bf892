-- What clients call by name. Each runs with the caller's own rights.

create function talvo_mindra.get_relation_stats(p_database_id text)
returns table (total_relations bigint, total_links bigint, two_way_relations bigint, one_way_relations bigint)
language sql stable as $$
  select count(*),
    coalesce(sum((select count(*) from talvo_mindra.relation_links link where link.relation_id = relation.id)), 0)::bigint,
    count(*) filter (where relation_type = 'two_way'),
    count(*) filter (where relation_type <> 'two_way')
  from talvo_mindra.relations relation
  where from_database_id = p_database_id
$$;

create function talvo_mindra.get_comment_count(p_block_id text) returns bigint
language sql stable as $$
  select count(*) from talvo_mindra.comments where block_id = p_block_id
$$;

create function talvo_mindra.get_synced_instances(p_source_block_id text) returns setof talvo_mindra.synced_blocks
language sql stable as $$
  select * from talvo_mindra.synced_blocks
  where source_block_id = p_source_block_id and not is_original
  order by created_at
$$;

-- Brings a source block's content and properties to its copies; each stays a copy of its source.
create function talvo_mindra.sync_block_content(p_source_block_id text, p_content text, p_properties jsonb)
returns integer
language plpgsql as $$
declare
  body jsonb := p_content::jsonb -> 'content';
  changed integer;
begin
  update talvo_mindra.blocks copy set
    content = case when p_content is null then copy.content
                   when jsonb_typeof(body) = 'string' then body #>> '{}'
                   else nullif(body, 'null')::text end,
    properties = case when p_properties is null then copy.properties
                      else p_properties || jsonb_build_object('synced_from', copy.properties -> 'synced_from') end,
    last_edited_by = auth.uid()
  from talvo_mindra.synced_blocks link
  where link.source_block_id = p_source_block_id and not link.is_original and copy.id = link.instance_block_id;
  get diagnostics changed = row_count;
  return changed;
end
$$;

-- The pages that point at a page: by a mention, a relation, or a block that links to it.
create function talvo_mindra.get_backlinks(target_page_id text)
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
  )
  select links.page, min(links.block), coalesce(
      talvo_mindra.title_text(coalesce(page.properties -> 'title', page.properties -> 'Name', page.properties -> 'name')), ''),
    coalesce(page.icon #>> '{}', page.properties ->> 'icon', page.properties #>> '{metadata,icon}', ''), links.kind
  from links join talvo_mindra.blocks page on page.id = links.page
  where page.id <> get_backlinks.target_page_id and not page.in_trash and not page.archived
  group by links.page, links.kind, page.id
  order by page.updated_at desc, links.kind
$$;
