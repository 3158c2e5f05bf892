import { expect, it, vi } from 'vitest';
import { signInToTestServer } from '../../data/testing/signedIn';

it('keeps the messages and ratings of every window that writes in one chat', async () => {
  const { server, user } = await signInToTestServer();
  try {
    const { listChatSessions, rateChatMessage, saveChatSession } = await import('./chatSessionService');
    vi.stubGlobal('window', Object.assign(new EventTarget(), { location: new URL(server.address) }));
    const save = (...texts: string[]) =>
      saveChatSession(
        user.id,
        'chat',
        'Ideas',
        texts.map((text) => ({ id: text, sender: 'ai', text })),
      );
    await save('first');
    await rateChatMessage('chat', 'first', 'like');
    await Promise.all([save('first', 'left'), save('first', 'right')]);
    const joined = await save('first', 'late');

    expect(joined.map(({ text }) => text).toSorted()).toEqual(['first', 'late', 'left', 'right']);
    expect([joined[0]?.feedback, joined.at(-1)?.text]).toEqual(['like', 'late']);
    expect(await listChatSessions(user.id)).toMatchObject([{ messages: joined }]);
  } finally {
    vi.unstubAllGlobals();
    await server.close();
  }
}, 60_000);
