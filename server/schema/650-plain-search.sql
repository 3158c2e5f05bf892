-- Texts are searched without their accents, and with one kind of each quotation mark, dash and blank. All entries are made
-- anew. These markers belong to nobody's changes, so no search waits for them.
insert into search.pending (page_id, owner)
select id, '00000000-0000-0000-0000-000000000000' from search.pages;
