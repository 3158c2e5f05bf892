/*
 * Plays the Supabase client against a local WebSocket server that treats each join as scripted,
 * and counts how often the channel reports SUBSCRIBED. Reactions are used up in order, one per
 * join, while `joinOnConnection` and `keepJoining` bring the channel back. The server is shared
 * with the cleanup, which has to cut the clients itself because closing the server leaves them
 * connected.
 */
import type { AddressInfo } from 'node:net';
import { createClient } from '@supabase/supabase-js';
import { afterEach, expect, it, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { joinOnConnection, keepJoining } from './liveChannels';

/** What the server does with a join: it answers, at once or late, and cuts the connection, after the answer or before. */
type Reaction = 'answer' | 'answer late' | 'answer and cut' | 'cut';

const RETRY_MS = 40;
let server: WebSocketServer;
afterEach(() => {
  for (const client of server.clients) client.terminate();
  server.close();
});

it.each<{ after: string; reactions: Reaction[]; joined: number; laterRetryMs?: number }>([
  { after: 'the connection was lost', reactions: ['answer and cut', 'answer'], joined: 2, laterRetryMs: 60_000 },
  { after: 'an answer was lost with the connection', reactions: ['cut', 'answer'], joined: 1 },
  { after: 'an answer took longer than the retries', reactions: ['answer and cut', 'answer late'], joined: 2 },
])('a channel joins again after $after', async ({ reactions, joined, laterRetryMs = RETRY_MS }) => {
  server = new WebSocketServer({ port: 0 });
  server.on('connection', (connection) => {
    connection.on('message', (data) => {
      const [joinRef, ref, topic, event] = JSON.parse(String(data));
      if (event !== 'phx_join') return;
      const reaction = reactions.shift();
      const answer = () =>
        connection.send(JSON.stringify([joinRef, ref, topic, 'phx_reply', { status: 'ok', response: {} }]));
      // 200 ms against retries of 40 ms, so several fall due while the answer is still owed.
      if (reaction === 'answer late') setTimeout(answer, 5 * RETRY_MS);
      else if (reaction !== 'cut') answer();
      if (reaction?.endsWith('cut')) setTimeout(() => connection.terminate(), RETRY_MS);
    });
  });
  const { port } = server.address() as AddressInfo;
  const client = createClient(`http://localhost:${port}`, 'key', {
    accessToken: async () => 'token',
    realtime: {
      transport: WebSocket as never,
      // With 60 seconds for later attempts, a case passes only if the channel joins as soon as the
      // connection is back.
      reconnectAfterMs: (attempt: number) => (attempt === 1 ? RETRY_MS : laterRetryMs),
    },
  });
  joinOnConnection(client.realtime);
  // No answer to this can come; it must be cleared when the connection opens.
  client.realtime.pendingHeartbeatRef = 'lost with an earlier connection';
  const onStatus = vi.fn();
  const channel = keepJoining(client.channel('page'));
  channel.subscribe(onStatus);

  await vi.waitFor(() =>
    expect(onStatus.mock.calls.filter(([status]) => status === 'SUBSCRIBED')).toHaveLength(joined),
  );
  // The same channel has joined again, and no second one was added beside it.
  expect(client.getChannels()).toEqual([channel]);
  expect(client.realtime.pendingHeartbeatRef).toBeNull();
  await client.removeAllChannels();
});
