-- Which of these pages are there, and with which one each lies in the trash: itself or the outermost one above it. Walking
-- up from a few pages costs little, however much is in the trash.
create function talvo_mindra.places_in_trash(page_ids text[])
returns table (page_id text, trashed_with text)
language sql stable as $$
  with recursive above as (
    select id as page, id, parent_id, in_trash, 0 as step from talvo_mindra.blocks where id = any (page_ids)
    union all
    select page, block.id, block.parent_id, block.in_trash, step + 1
      from above join talvo_mindra.blocks block on block.id = above.parent_id where step < 1000
  )
  select page, (array_agg(id order by step desc) filter (where in_trash))[1] from above group by page
$$;
