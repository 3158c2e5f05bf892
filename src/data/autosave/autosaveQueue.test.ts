/*
 * Drives AutosaveQueue with a clock that a test moves by hand and a fake server that keeps one
 * page in memory. A test queues edits, lets time pass, and compares the number of requests, the
 * stored page and the state that the queue reports. The server takes its answer times from the
 * same clock, so a save stays under way until the test passes more time. The last test replaces
 * fixed scenes with random edits and failures.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { AutosaveQueue, type AutosaveServices, PAGE_TOO_LONG } from './autosaveQueue';

/** Time that passes only when told to. */
class ManualClock {
  time = 0;
  #timers = new Set<{ at: number; run: () => void }>();

  now = () => this.time;
  after = (milliseconds: number, run: () => void) => {
    const timer = { at: this.time + milliseconds, run };
    this.#timers.add(timer);
    return () => this.#timers.delete(timer);
  };

  sleep(milliseconds: number): Promise<void> {
    return new Promise((resolve) => this.after(milliseconds, resolve));
  }

  /**
   * Runs the due timers one by one, earliest first. They are looked up anew each time, because a
   * timer that has run may lead to another within the same stretch: pass(20) covers both 10 ms
   * halves of a request.
   */
  async pass(milliseconds: number): Promise<void> {
    const end = this.time + milliseconds;
    for (;;) {
      await settle();
      const next = [...this.#timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0];
      if (!next) break;
      // The time moves to the timer's own moment before it runs, so that what it sets in turn
      // counts from there and not from the end of the stretch.
      this.time = Math.max(this.time, next.at);
      this.#timers.delete(next);
      next.run();
    }
    this.time = end;
  }
}

/**
 * setImmediate comes after all waiting promise callbacks, so whole chains of awaits have moved on
 * by then.
 */
const settle = () => new Promise<void>((resolve) => setImmediate(resolve));

/** Makes each change once; `trouble` may fail a request before or after it took effect. */
class FakeServer implements AutosaveServices {
  page: JsonRecord = {};
  readonly #made = new Set<string>();
  requests = 0;
  trouble: () => 'before' | 'after' | null = () => null;

  constructor(private readonly clock: ManualClock) {}

  save: AutosaveServices['save'] = async (patch, { name, replaced = [] }) => {
    this.requests += 1;
    // Drawn when the request starts. Changing trouble later does not touch a request that is under
    // way.
    const trouble = this.trouble();
    await this.clock.sleep(10);
    // Takes effect after 10 ms, with the answer at 20. The merge is shallow: metadata is replaced
    // as a whole, so the queue has to fold its parts together beforehand.
    if (trouble !== 'before' && !this.#made.has(name)) this.page = { ...this.page, ...patch };
    // Replaced names count as made too, so that a late repeat of an earlier change does nothing.
    if (trouble !== 'before') for (const done of [name, ...replaced]) this.#made.add(done);
    await this.clock.sleep(10);
    if (trouble) throw new Error('Failed to fetch');
  };
}

function setUp() {
  const clock = new ManualClock();
  const server = new FakeServer(clock);
  const queue = new AutosaveQueue('page-1', server, clock);
  return { server, clock, queue };
}

// Failed saves are logged.
beforeEach(() => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
});

describe('AutosaveQueue', () => {
  it('writes all changes in one request after a pause', async () => {
    const { server, clock, queue } = setUp();
    queue.enqueuePageMetaUpdate({ title: 'T', metadata: { a: 1 } });
    queue.enqueuePageMetaUpdate({ metadata: { b: 2 } });
    // The pause has not quite ended here. The next 100 ms cover its end and the 20 ms of the
    // request.
    await clock.pass(749);
    expect(server.requests).toBe(0);
    expect(queue.getState()).toEqual({ pendingCount: 1, isSaving: false, lastError: null });
    await clock.pass(100);
    expect([server.requests, server.page]).toEqual([1, { title: 'T', metadata: { a: 1, b: 2 } }]);
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('saves at least every five seconds while someone types without a pause', async () => {
    const { server, clock, queue } = setUp();
    // 51 edits, 100 ms apart, each of which puts the pause off again. Without a limit on the whole
    // wait there would be no request at all.
    for (let time = 0; time < 5100; time += 100) {
      queue.enqueuePageMetaUpdate({ content: `${time}` });
      await clock.pass(100);
    }
    expect(server.requests).toBe(1);
  });

  it('builds a payload that is a function once, when the save starts', async () => {
    const { server, clock, queue } = setUp();
    let text = '';
    const buildPage = vi.fn(() => ({ content: text }));
    for (const letter of 'typed') {
      text += letter;
      // The same function each time, queued five times but held once. It reads the text only when
      // called, and so sees the whole word.
      queue.enqueuePageMetaUpdate(buildPage);
    }
    expect(queue.getState().pendingCount).toBe(1);
    await clock.pass(1000);
    expect(buildPage).toHaveBeenCalledTimes(1);
    expect(server.page).toEqual({ content: 'typed' });
  });

  it('keeps what arrives during a save for the next one, and is not "saved" in between', async () => {
    const { server, clock, queue } = setUp();
    queue.enqueuePageMetaUpdate({ content: 'old' });
    const saved = queue.flushQueue();
    // The server has stored "old" by now but has not answered; the new edit must not be cleared by
    // that answer.
    await clock.pass(10);
    queue.enqueuePageMetaUpdate({ content: 'new' });
    await clock.pass(10);
    expect(await saved).toBe(true);
    expect(queue.getState()).toEqual({ pendingCount: 1, isSaving: false, lastError: null });
    await clock.pass(1000);
    expect(server.page).toEqual({ content: 'new' });
    expect(queue.getState().pendingCount).toBe(0);
  });

  it('sends what got no answer again as it was, and then what came since', async () => {
    const { server, clock, queue } = setUp();
    server.trouble = () => 'after';
    queue.enqueuePageMetaUpdate({ title: 'T' });
    const saved = queue.flushQueue();
    // The first attempt fails at 20 ms and the second follows 2000 ms later, at 2020. That one
    // fails at 2040, and after 4000 ms more the third goes out at 6040 and fails at 6060.
    await clock.pass(2000);
    expect(server.requests).toBe(1);
    await clock.pass(4200);
    expect(await saved).toBe(false);
    expect(server.requests).toBe(3);
    const lastError = expect.stringContaining('cannot be reached');
    expect(queue.getState()).toEqual({ pendingCount: 1, isSaving: false, lastError });
    // Somebody else has corrected it meanwhile.
    server.page = { title: 'Title' };
    server.trouble = () => null;
    queue.enqueuePageMetaUpdate({ icon: 'A' });
    queue.retry();
    await clock.pass(100);
    // The fourth request repeats the title under its old name, which the server has already made,
    // so the correction stays. The fifth brings the icon.
    expect([server.requests, server.page]).toEqual([5, { title: 'Title', icon: 'A' }]);
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('sends all that is unsaved as one change before the window closes, and goes on from it when it stays', async () => {
    const { server, clock, queue } = setUp();
    server.trouble = () => 'before';
    queue.enqueuePageMetaUpdate({ title: 'T' });
    await clock.pass(760);
    queue.enqueuePageMetaUpdate({ icon: 'A' });
    // The first request is still running, so its change is taken into the new one and its name is
    // listed as replaced.
    const last = queue.sendUnsaved();
    expect(last).toMatchObject({ patch: { title: 'T', icon: 'A' }, replaced: [expect.any(String)] });
    server.trouble = () => null;
    if (last) await Promise.all([server.save(last.patch, last), clock.pass(20)]);
    server.page = { title: 'Title', icon: 'A' };
    // In this time the queue repeats the first change and then the combined one. Both names count
    // as made, so neither may bring back the old title.
    await clock.pass(20_000);
    expect(server.page).toEqual({ title: 'Title', icon: 'A' });
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('says that a page is too long only when the server refuses it, and then not "saved"', async () => {
    const { server, clock, queue } = setUp();
    const content = 'x'.repeat(70_000);
    queue.enqueuePageMetaUpdate({ title: 'T', content });
    await clock.pass(1000);
    expect(server.page).toEqual({ title: 'T', content });
    expect(queue.getState().pendingCount).toBe(0);

    // Kept so that the wrapper can pass on what is short enough. The queue looks up save at each
    // call and so meets the wrapper.
    const save = server.save;
    server.save = async (patch, change) => {
      if (typeof patch.content === 'string' && patch.content.length > 65_535) {
        throw Object.assign(new Error('Too large'), { status: 413 });
      }
      return save(patch, change);
    };
    queue.enqueuePageMetaUpdate({ title: 'U', content: `${content}y` });
    const saved = queue.flushQueue();
    await clock.pass(100);
    expect(await saved).toBe(false);
    // The shortened patch still has a content key, with undefined, which overwrites the older text
    // in the fake server's spread.
    expect(server.page).toEqual({ title: 'U', content: undefined });
    expect(queue.getState()).toEqual({ pendingCount: 1, isSaving: false, lastError: PAGE_TOO_LONG });
    // The refused content is back in the queue without a timer. This edit starts the next save
    // and, being newer, wins over it.
    queue.enqueuePageMetaUpdate({ content: 'short' });
    await clock.pass(1000);
    expect(server.page).toEqual({ title: 'U', content: 'short' });
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('writes nothing while the gate is closed', async () => {
    const { server, queue } = setUp();
    queue.configure({ shouldGateCommit: async () => false });
    queue.enqueuePageMetaUpdate({ title: 'T' });
    // The gate is asked before anything is taken from the queue, so the edit is still pending
    // afterwards.
    expect(await queue.flushQueue()).toBe(false);
    expect(server.requests).toBe(0);
    expect(queue.getState().pendingCount).toBe(1);
  });

  it('ends with what the screen shows, whatever fails on the way', async () => {
    for (let seed = 1; seed <= 60; seed++) {
      let state = seed;
      const random = (below: number) => {
        // Depends on the seed alone, so a run that fails can be repeated from the seed in the
        // message.
        state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
        return Math.floor((state / 2_147_483_648) * below);
      };
      const { server, clock, queue } = setUp();
      // A quarter of the requests fail before they take effect, a quarter after it, and half
      // succeed.
      server.trouble = () => (['before', 'after', null, null] as const)[random(4)] ?? null;
      let page = '';
      for (let edit = 0; edit < 200; edit++) {
        page = `${edit}`;
        queue.enqueuePageMetaUpdate({ content: page });
        await clock.pass(random(1500));
        const { pendingCount, isSaving, lastError } = queue.getState();
        // Checked only when the queue would count as saved: then the server must already hold the
        // newest edit.
        if (pendingCount === 0 && !isSaving && !lastError) expect(server.page.content, `seed ${seed}`).toBe(page);
      }
      server.trouble = () => null;
      // No edit comes any more, so the queue has to finish by its own timers.
      await clock.pass(120_000);
      expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
      expect(server.page.content, `seed ${seed}`).toBe(page);
    }
  });
});
