-- The rows that a relation can link to, in the order in which people look for a name: "apple" stands before "Zebra".
create view talvo_mindra.named_rows with (security_invoker = true) as
  select id, type, database_id, properties, created_at, updated_at, created_by, last_edited_by, archived, in_trash,
    title_text, lower(title_text) as name_order
  from talvo_mindra.blocks
  where type = 'database_row';

-- Rows are written in their table alone, where large deletions take turns with the saves of others.
revoke insert, update, delete on talvo_mindra.named_rows from authenticated, service_role;
