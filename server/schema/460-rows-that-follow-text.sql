-- Some blocks of a page are rows of their own, too, and win over its text when it is read. An editor saves both together.
-- Where a script or another page writes the text alone, the rows of the blocks that it changes or removes follow it.
create function talvo_mindra.follow_text() returns trigger
language plpgsql as $$
declare
  before jsonb;
  after jsonb;
begin
  if not exists (
    select from talvo_mindra.blocks
    where parent_id = new.id and type not in ('page', 'database', 'database_row'))
  then
    return null;
  end if;
  begin
    before := old.content::jsonb;
    after := new.content::jsonb;
  exception when data_exception or program_limit_exceeded then
    -- Old pages hold plain text, and scripts can write any.
    return null;
  end;
  if jsonb_typeof(before) is distinct from 'array' or jsonb_typeof(after) is distinct from 'array' then
    return null;
  end if;

  update talvo_mindra.blocks stored
    set type = coalesce(block ->> 'type', stored.type),
      properties = case jsonb_typeof(block -> 'properties') when 'object' then block -> 'properties' else '{}' end
        || jsonb_strip_nulls(jsonb_build_object(
          'url', block -> 'url', 'width', block -> 'width', 'language', block -> 'language'))
        || jsonb_build_object('children', coalesce(block -> 'children', '[]')),
      last_edited_by = coalesce(auth.uid(), stored.last_edited_by)
    from jsonb_array_elements(after) block
      left join jsonb_array_elements(before) earlier on earlier ->> 'id' = block ->> 'id'
    where stored.id = block ->> 'id' and stored.parent_id = new.id
      and stored.type not in ('page', 'database', 'database_row') and block is distinct from earlier;

  delete from talvo_mindra.blocks
    where parent_id = new.id and type not in ('page', 'database', 'database_row') and id in (
      select block ->> 'id' from jsonb_array_elements(before) block
      except select block ->> 'id' from jsonb_array_elements(after) block);
  return null;
end
$$;
create trigger follow_text after update on talvo_mindra.blocks for each row
  when (old.content is distinct from new.content and new.saves #>> '{0,0}' = '')
  execute function talvo_mindra.follow_text();
