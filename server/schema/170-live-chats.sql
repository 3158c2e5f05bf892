-- Open windows follow the AI chats. The messages are left out: they hold images, and a window loads them when needed.
select notices.follow('talvo_mindra.chat_sessions', 'messages');
