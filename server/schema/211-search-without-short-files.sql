-- Short entries that still hold the letters of a picture or file are made anew, too, and long ones that held it in a text.
insert into search.pending (page_id, owner)
select id, owner from search.pages where body like '%;base64,%' or property_text like '%;base64,%';
