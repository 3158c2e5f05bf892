export interface StreamFrame {
  eventName: string;
  payload: unknown;
}

/** One frame of a server-sent event stream; null when it carries no data, as keep-alives do. */
export function parseEventStreamFrame(frame: string): StreamFrame | null {
  let eventName = 'message';
  const data: string[] = [];
  for (const line of frame.split(/\r?\n/)) {
    if (line.startsWith('event:')) eventName = line.slice('event:'.length).trim() || 'message';
    else if (line.startsWith('data:')) data.push(line.slice('data:'.length).trimStart());
  }
  return data.length === 0 ? null : { eventName, payload: JSON.parse(data.join('\n')) };
}

export interface EventStreamOptions {
  apiOrigin: string;
  channel: string;
  getAccessToken: () => Promise<string>;
  onEvent: (eventName: string, payload: unknown) => void;
  /** Called each time when the stream begins to tell. */
  onOpen?: () => void;
  fetch?: typeof fetch;
}

/**
 * Reads the event stream of a channel until it ends. The browser's own event source cannot send a bearer token, so the
 * body of a plain request is read.
 */
export async function openRealtimeEventStream({
  apiOrigin,
  channel,
  getAccessToken,
  onEvent,
  onOpen,
  signal,
  fetch: send = globalThis.fetch,
}: EventStreamOptions & { signal?: AbortSignal }): Promise<void> {
  const token = await getAccessToken();
  if (!token) throw new Error('Realtime connection requires an authenticated session.');
  const reply = await send(`${apiOrigin}/api/platform/realtime?channel=${encodeURIComponent(channel)}`, {
    headers: { Accept: 'text/event-stream', Authorization: `Bearer ${token}` },
    credentials: 'include',
    cache: 'no-store',
    signal,
  });
  if (!reply.ok) throw new Error(`Realtime connection failed with HTTP ${reply.status}.`);
  if (!reply.body) throw new Error('Realtime connection did not provide a readable stream.');

  onOpen?.();

  const reader = reply.body.getReader();
  const decoder = new TextDecoder();
  let buffer = '';
  const take = (text: string) => {
    buffer += text;
    // Large rows come in many pieces; a frame can only end in the newest one.
    if (!/\n\r?\n/.test(buffer.slice(-text.length - 3))) return;
    const frames = buffer.split(/\r?\n\r?\n/);
    buffer = frames.pop() ?? '';
    for (const frame of frames) {
      const event = parseEventStreamFrame(frame);
      if (event) onEvent(event.eventName, event.payload);
    }
  };
  try {
    for (;;) {
      const { done, value } = await reader.read();
      take(decoder.decode(value, { stream: !done }));
      if (done) return;
    }
  } finally {
    // A frame that cannot be read ends the connection too.
    reader.cancel().catch(() => {});
  }
}

export type StreamStatus = 'CONNECTING' | 'CHANNEL_ERROR';

export interface RetryingStreamOptions extends EventStreamOptions {
  openStream?: typeof openRealtimeEventStream;
  retryDelayMs?: number;
  maxRetryDelayMs?: number;
  onStatus?: (status: StreamStatus, error?: unknown) => void;
}

/** Keeps an event stream open: after a failure it waits a second, then twice as long each time, up to the longest wait. */
export function createRetryingEventStream({
  openStream = openRealtimeEventStream,
  retryDelayMs = 1000,
  maxRetryDelayMs = 30_000,
  onStatus,
  ...stream
}: RetryingStreamOptions): { unsubscribe: () => void } {
  const controller = new AbortController();
  const { signal } = controller;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let retries = 0;

  const connect = async () => {
    onStatus?.('CONNECTING');
    try {
      await openStream({ ...stream, signal });
      retries = 0;
    } catch (error) {
      if (signal.aborted) return;
      onStatus?.('CHANNEL_ERROR', error);
    }
    if (signal.aborted) return;
    timer = setTimeout(connect, Math.min(retryDelayMs * 2 ** retries, maxRetryDelayMs));
    retries += 1;
  };
  void connect();

  return {
    unsubscribe() {
      clearTimeout(timer);
      controller.abort();
    },
  };
}
