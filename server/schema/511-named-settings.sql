-- With a list or a text in their place, a column could show the values of another one.
alter table talvo_mindra.database_schemas
  add constraint database_schemas_config_check check (jsonb_typeof(property_config) = 'object');
