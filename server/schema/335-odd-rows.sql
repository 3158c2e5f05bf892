-- Scripts could store a list or a text in place of a row's values or a column's settings, which the steps from here on
-- cannot read. Nothing of it is thrown away. Triggers are for what people do: nothing counts as edited by this.
alter table talvo_mindra.blocks disable trigger user;
update talvo_mindra.blocks
  set properties = jsonb_build_object('metadata', jsonb_build_object('unnamed_values', properties))
  where jsonb_typeof(properties) <> 'object';
alter table talvo_mindra.blocks enable trigger user,
  enable always trigger announce_delete, enable always trigger search_delete;

-- The next step adds a note to settings, also where they are as long as people may make them. The one after it switches
-- these triggers on again.
alter table talvo_mindra.database_schemas disable trigger user;
do $$
begin
  if to_regclass('talvo_mindra.deleted_properties') is not null then
    alter table talvo_mindra.database_schemas enable trigger note_taken_keys;
  end if;
end
$$;
update talvo_mindra.database_schemas
  set property_config = jsonb_build_object('unnamed_settings', property_config)
  where jsonb_typeof(property_config) <> 'object';
