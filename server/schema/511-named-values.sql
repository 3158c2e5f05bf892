-- A list or a text in their place would hide the values of other columns.
alter table talvo_mindra.blocks
  add constraint blocks_properties_check check (jsonb_typeof(properties) = 'object');
alter table talvo_mindra.database_schemas
  add constraint database_schemas_config_check check (jsonb_typeof(property_config) = 'object');
