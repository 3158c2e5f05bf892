-- An upload that is sent again because its reply got lost is the same import.
alter table talvo_mindra.imports add column request_id text;
create unique index imports_request on talvo_mindra.imports (user_id, request_id);
