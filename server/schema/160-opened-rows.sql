-- The list of recent pages asks for the database rows that somebody opened last, of perhaps a hundred thousand.
create index blocks_opened_rows on talvo_mindra.blocks (created_by, (properties #>> '{metadata,last_opened_at}') desc)
  where type = 'database_row' and properties #>> '{metadata,last_opened_at}' is not null;
