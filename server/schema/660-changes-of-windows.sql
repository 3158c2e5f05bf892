-- The window that has changed a block last, and when others did before it. What waits in a window gives way to later changes
-- of others, and not to the window's own.
alter table talvo_mindra.blocks add column changed_in text, add column others_changed_at timestamptz(3);
