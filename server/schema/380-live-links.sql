-- Open databases follow the links between rows, wherever they are made.
select notices.follow('talvo_mindra.relation_links');
