-- Each new column is compared with the names and ids of all others of its database, in any letter case. Names can be too
-- long for an index, and one that began with the database alone would be walked from end to end.
create index database_schemas_names on talvo_mindra.database_schemas (md5(database_id || ' ' || lower(property_name)));
create index database_schemas_ids on talvo_mindra.database_schemas (md5(database_id || ' ' || lower(property_id)));
create index deleted_properties_ids on talvo_mindra.deleted_properties (md5(database_id || ' ' || lower(property_id)));
