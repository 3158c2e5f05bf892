-- Pictures and files embedded in a page no longer count as its text. Long entries, which can hold megabytes of them, are
-- made anew; the others are when their page changes.
insert into search.pending (page_id, owner)
select id, owner from search.pages where octet_length(body) > 50000;
