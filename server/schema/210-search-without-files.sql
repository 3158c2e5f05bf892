-- Pictures and files embedded in a page no longer count as its text. Only a long entry can hold them: it is made anew.
insert into search.pending (page_id, owner)
select id, owner from search.pages where octet_length(body) > 50000;
