/*
 * Checks the chat list and the rating of answers over HTTP, with chats inserted directly through
 * each user's client. It covers order, paging, the lighter lists, the separation of users and the
 * size limit. The huge chats come last because they would change the lists that the earlier checks
 * expect.
 */
import { expect, it } from 'vitest';
import { startTestServer } from '../../testing';

it('lists the chats of the caller, the newest first, and rates their answers', async () => {
  const server = await startTestServer();
  try {
    const [anna, ben] = [await server.signUp('anna@example.com'), await server.signUp('ben@example.com')];
    for (const [user, title, day] of [
      [anna, 'Old', 1],
      [anna, 'New', 2],
      [ben, 'Secret', 3],
    ] as const) {
      // The two messages use different field names, and the answer has no id. It is therefore
      // addressed by session and index, as 'one-New-1'.
      const messages = [
        { id: title, sender: 'user', text: 'Hello' },
        { role: 'assistant', content: 'Hi' },
      ];
      const chat = {
        user_id: user.id,
        session_id: `one-${title}`,
        title,
        messages,
        updated_at: `2026-01-0${day}T00:00:00Z`,
      };
      expect((await user.client.from('chat_sessions').insert(chat)).error).toBeNull();
    }
    const list = async (query: string) => (await anna.api(`/v1/chat-sessions?${query}`)).json();
    expect(await list('limit=50&offset=0')).toMatchObject([
      { title: 'New', messages: [{ text: 'Hello' }, { content: 'Hi' }] },
      { title: 'Old' },
    ]);
    expect(await list('limit=1&offset=1')).toMatchObject([{ session_id: 'one-Old' }]);
    expect((await list('messages=false'))[0]).not.toHaveProperty('messages');

    const rate = (chat: string, message: string, feedback: string | null) =>
      anna.api(`/v1/chat-sessions/${chat}/messages/${message}/feedback`, { method: 'PATCH', body: { feedback } });
    // Taking a rating back leaves the field in place with null.
    for (const feedback of ['like', null]) {
      const rated = await (await rate('one-New', 'one-New-1', feedback)).json();
      expect(rated.messages[1]).toEqual({ role: 'assistant', content: 'Hi', feedback });
    }
    // The first names a message of the user, which cannot be rated, and the second a chat of
    // Ben's. Both look as if they did not exist.
    expect((await rate('one-New', 'New', 'like')).status).toBe(404);
    expect((await rate('one-Secret', 'one-Secret-1', 'like')).status).toBe(404);

    await server.context.database.asService((sql) =>
      sql.query(
        `insert into talvo_mindra.chat_sessions (user_id, session_id, messages, updated_at)
         select $1, 'long-' || place, jsonb_build_array(repeat('x', 15000000)), '2025-01-01' from generate_series(1, 5) place`,
        [anna.id],
      ),
    );
    // The long chats are dated 2025 and so follow Anna's two others. Fifty takes in all five, 75
    // million characters, over the limit of 64 megabytes; three takes in only one of them.
    const statuses = ['limit=50', 'limit=3', 'messages=small', 'messages=false'].map(
      async (query) => (await anna.api(`/v1/chat-sessions?${query}`)).status,
    );
    expect(await Promise.all(statuses)).toEqual([413, 200, 200, 200]);
  } finally {
    await server.close();
  }
}, 60_000);
