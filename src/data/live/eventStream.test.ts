/*
 * Tests the stream reader at three levels: parsing one frame, cutting a byte stream into frames,
 * and timing the reconnects. Token, fetch and stream opener are passed in as fakes, so nothing
 * touches the network.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createRetryingEventStream, openRealtimeEventStream, parseEventStreamFrame } from './eventStream';

describe('event stream', () => {
  it.each([
    ['a named event', 'event: postgres_changes\ndata: {}', { eventName: 'postgres_changes', payload: {} }],
    ['data over two lines', 'data: {"a":\r\ndata: 1}', { eventName: 'message', payload: { a: 1 } }],
    ['an event without a name', 'event:\ndata: 1', { eventName: 'message', payload: 1 }],
    ['a keep-alive', ': ping', null],
  ])('reads %s', (_name, frame, event) => {
    expect(parseEventStreamFrame(frame)).toEqual(event);
  });

  it('delivers each frame once, however the network cuts it', async () => {
    // The ping has no data and the last frame lacks its closing blank line, so only the two frames
    // between them may arrive. The separators mix both kinds of line ending.
    const text = ': ping\n\nevent: a\ndata: "é"\r\n\r\ndata: 2\n\ndata: cut off';
    const bytes = new TextEncoder().encode(text);
    // Size 1 splits the two bytes of "é" and every separator; the largest size delivers everything
    // in one piece.
    for (let size = 1; size <= bytes.length; size++) {
      const events: unknown[] = [];
      const body = new ReadableStream({
        start(controller) {
          for (let at = 0; at < bytes.length; at += size) controller.enqueue(bytes.slice(at, at + size));
          controller.close();
        },
      });
      await openRealtimeEventStream({
        apiOrigin: 'https://api.example',
        channel: 'workspace:u1',
        getAccessToken: async () => 'token',
        onEvent: (...event) => events.push(event),
        fetch: async () => new Response(body),
      });
      expect(events).toEqual([
        ['a', 'é'],
        ['message', 2],
      ]);
    }
  });

  afterEach(() => vi.useRealTimers());

  it('reconnects ever more slowly, and not at all once stopped', async () => {
    vi.useFakeTimers();
    const opened: number[] = [];
    const start = Date.now();
    const stream = createRetryingEventStream({
      apiOrigin: '',
      channel: '',
      getAccessToken: async () => '',
      onEvent: () => {},
      openStream: async () => {
        opened.push((Date.now() - start) / 1000);
        throw new Error('offline');
      },
    });
    await vi.advanceTimersByTimeAsync(95_000);
    // The waits are 1, 2, 4, 8 and 16 seconds, then 30 each time because of the cap: 31 + 30 = 61,
    // then 91. The next attempt would come at 121, after the 95 seconds.
    expect(opened).toEqual([0, 1, 3, 7, 15, 31, 61, 91]);
    stream.unsubscribe();
    await vi.advanceTimersByTimeAsync(95_000);
    // The attempt due at 121 seconds falls within this second stretch, so an unchanged count shows
    // that its timer was cleared.
    expect(opened).toHaveLength(8);
  });
});
