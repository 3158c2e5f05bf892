-- The tables that open windows follow. Bodies and search words are left out: a window that needs a page loads it,
-- and a small change to a long page stays a small notice.
select notices.follow('talvo_mindra.blocks', 'content', 'search_vector');
select notices.follow('talvo_mindra.teamspaces');
select notices.follow('talvo_mindra.database_schemas');
select notices.follow('talvo_mindra.database_views');
select notices.follow('talvo_mindra.synced_blocks');
select notices.follow('talvo_mindra.comments');
select notices.follow('talvo_mindra.mentions');
