/*
 * Provides the background for benchmarks that involve more than one account: measureBesideSaves
 * runs some work while another account keeps saving, and openWindow holds a listening client open
 * until its returned function is called.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { TestUser } from '../server/testing';
import type { Figure } from './measure';

/** Times some work, and the longest that another account's small saves take meanwhile. */
export async function measureBesideSaves(
  name: string,
  budget: number | undefined,
  other: TestUser,
  work: () => Promise<unknown>,
): Promise<Figure[]> {
  const { id } = await other.send<{ id: string }>('POST', '/v1/pages', { title: 'Note' });
  const save = () => other.send('PUT', `/v1/pages/${id}`, { content: `[{"text":"${Math.random()}"}]` });
  // The first save happens before any clock starts, so its extra cost is not counted.
  await save();
  let isWorking = true;
  let longest = 0;
  const saving = (async () => {
    while (isWorking) {
      // The pause comes between saves, so there is never more than one under way.
      await sleep(50);
      const start = performance.now();
      await save();
      longest = Math.max(longest, performance.now() - start);
    }
  })();
  const start = performance.now();
  // The flag falls even when the work fails; otherwise the loop would save forever.
  await work().finally(() => {
    isWorking = false;
  });
  const value = performance.now() - start;
  // Awaited after the work's time is taken, so the last save can still raise the longest without
  // adding to the work.
  await saving;
  return [
    { name, value, unit: 'ms', budget },
    { name: '  longest save of another account meanwhile', value: longest, unit: 'ms', budget: 150 },
  ];
}

/** A window that is open: it follows the workspace on both feeds, as the client does. */
export async function openWindow(user: TestUser, onChange = () => {}): Promise<() => Promise<unknown>> {
  const channel = user.client.channel(`workspace:${user.id}`);
  channel.on('postgres_changes', { event: '*', schema: 'talvo_mindra', table: 'blocks' }, onChange);
  await new Promise((resolve) => channel.subscribe(resolve));
  const stream = await user.api(`/platform/realtime?channel=workspace:${user.id}`);
  const closing = new AbortController();
  // The body is read and thrown away to keep the stream flowing; the catch swallows the error that
  // aborting causes.
  const reading = stream.body?.pipeTo(new WritableStream(), { signal: closing.signal }).catch(() => {});
  return () => {
    closing.abort();
    return Promise.all([reading, user.client.removeAllChannels()]);
  };
}
