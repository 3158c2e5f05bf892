-- Scripts could store a list or a text in place of a row's values, which the steps from here on cannot read. Nothing of it
-- is thrown away. The triggers are for what people do: nothing counts as edited by this.
alter table talvo_mindra.blocks disable trigger user;
update talvo_mindra.blocks
  set properties = jsonb_build_object('metadata', jsonb_build_object('unnamed_values', properties))
  where jsonb_typeof(properties) <> 'object';
alter table talvo_mindra.blocks enable trigger user,
  enable always trigger announce_delete, enable always trigger search_delete;

-- The next step adds a note to the settings of columns, also where they are as long as people may make them. The one after
-- it switches the triggers on again.
do $$
begin
  if to_regclass('talvo_mindra.deleted_properties') is null then
    alter table talvo_mindra.database_schemas disable trigger user;
  end if;
end
$$;
