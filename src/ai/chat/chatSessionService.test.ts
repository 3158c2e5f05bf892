/*
 * Follows one chat through the session service against a test server: joined saves, ratings, a
 * large message and deletion. The steps share that chat and build on each other, so their order
 * matters.
 */
import { randomBytes } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { signInToTestServer } from '../../data/testing/signedIn';

it('keeps the messages and ratings of every window that writes in one chat, and lists a large one without them', async () => {
  const { server, user } = await signInToTestServer();
  try {
    const { deleteChatSession, listChatSessions, rateChatMessage, readChatMessages, saveChatSession } = await import(
      './chatSessionService'
    );
    // A save dispatches its update event on window inside its try block, so without this stub it
    // would reject after a successful write.
    vi.stubGlobal('window', Object.assign(new EventTarget(), { location: new URL(server.address) }));
    const save = async (...texts: string[]) => {
      const messages = texts.map((text) => ({ id: text, sender: 'ai', text }));
      return (await saveChatSession(user.id, 'chat', 'Ideas', messages))?.messages ?? [];
    };
    await save('first');
    await rateChatMessage('chat', 'first', 'like');
    // These calls bypass the save queue and can race. A write that finds `updated_at` changed
    // matches no row, then reads and joins again.
    await Promise.all([save('first', 'left'), save('first', 'right')]);
    const joined = await save('first', 'late');

    // Sorted, because either racing save may land first.
    expect(joined.map(({ text }) => text).toSorted()).toEqual(['first', 'late', 'left', 'right']);
    expect([joined[0]?.feedback, joined.at(-1)?.text]).toEqual(['like', 'late']);
    const listSmall = () => listChatSessions(user.id, { messages: 'small' });
    expect(await listSmall()).toMatchObject([{ messages: joined, lacksMessages: false }]);

    // Random bytes hardly compress, so the message stays large in any storage.
    const large = await save(randomBytes(100_000).toString('base64'));
    expect(await listSmall()).toMatchObject([{ messages: [], lacksMessages: true }]);
    const stored = await readChatMessages('chat');
    expect(stored?.messages).toEqual(large);
    expect(await readChatMessages('chat', stored?.updated_at)).toBeNull();
    expect(await listChatSessions(user.id)).toMatchObject([{ messages: large }]);
    await rateChatMessage('chat', 'first', null);
    // The rating has moved the version on, so the one known before no longer matches.
    expect(await readChatMessages('chat', stored?.updated_at)).not.toBeNull();

    await deleteChatSession('chat');
    const answer = { id: 'late', sender: 'ai', text: 'late' };
    // Without `isStored`, this late answer would create the chat again.
    expect(await saveChatSession(user.id, 'chat', 'Ideas', [answer], { isStored: true })).toBeNull();
    expect(await listChatSessions(user.id)).toEqual([]);
  } finally {
    vi.unstubAllGlobals();
    await server.close();
  }
}, 60_000);
