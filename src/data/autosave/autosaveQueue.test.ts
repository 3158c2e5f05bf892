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

  async pass(milliseconds: number): Promise<void> {
    const end = this.time + milliseconds;
    for (;;) {
      await settle();
      const next = [...this.#timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0];
      if (!next) break;
      this.time = Math.max(this.time, next.at);
      this.#timers.delete(next);
      next.run();
    }
    this.time = end;
  }
}

const settle = () => new Promise<void>((resolve) => setImmediate(resolve));

interface StoredBlock {
  type?: unknown;
  properties?: unknown;
  parentId?: unknown;
}

/** Keeps what it is sent; `trouble` may fail a request before or after it took effect. */
class FakeServer implements AutosaveServices {
  blocks = new Map<string, StoredBlock>();
  page: JsonRecord = {};
  log: string[] = [];
  trouble: (request: string) => 'before' | 'after' | null = () => null;
  readonly #clock: ManualClock;

  constructor(clock: ManualClock) {
    this.#clock = clock;
  }

  async #request(name: string, effect: () => void): Promise<void> {
    this.log.push(name);
    const trouble = this.trouble(name);
    await this.#clock.sleep(10);
    if (trouble !== 'before') effect();
    await this.#clock.sleep(10);
    if (trouble) throw new Error('Failed to fetch');
  }

  save: AutosaveServices['save'] = async (patch, takeBlocks) => {
    const { written, removed } = takeBlocks();
    if (written.length > 0) {
      await this.#request(`write ${written.map(({ blockId }) => blockId)}`, () => {
        for (const { blockId, operation, payload } of written) {
          const before = operation === 'create' ? {} : this.blocks.get(blockId);
          this.blocks.set(blockId, { parentId: 'page-1', ...before, ...payload });
        }
      });
    }
    if (removed.length > 0) {
      await this.#request(`remove ${removed}`, () => {
        for (const id of removed) this.blocks.delete(id);
      });
    }
    if (!patch) return;
    await this.#request('page', () => {
      this.page = { ...this.page, ...patch };
    });
  };
}

function setUp() {
  const clock = new ManualClock();
  const server = new FakeServer(clock);
  const queue = new AutosaveQueue('page-1', server, clock);
  return { server, clock, queue };
}

const block = (text: string) => ({ type: 'paragraph', parentId: 'page-1', properties: { text } });

// Failed saves are logged.
beforeEach(() => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
});

describe('AutosaveQueue', () => {
  it('writes one change per block and one page patch after a pause', async () => {
    const { server, clock, queue } = setUp();
    queue.enqueueBlockCreation('a', block('1'));
    queue.enqueueBlockCreation('b', block('2'));
    queue.enqueueBlockUpdate('a', { properties: { text: '1+' } });
    queue.enqueueBlockUpdate('old', { type: 'quote' });
    queue.enqueueBlockUpdate('old', { properties: { text: '3' } });
    queue.enqueueBlockCreation('gone', block('4'));
    queue.enqueueBlockDeletion('gone');
    queue.enqueuePageMetaUpdate({ title: 'T', metadata: { a: 1 } });
    queue.enqueuePageMetaUpdate({ metadata: { b: 2 } });
    await clock.pass(749);
    expect(server.log).toEqual([]);
    expect(queue.getState()).toEqual({ pendingCount: 4, isSaving: false, lastError: null });
    await clock.pass(100);
    expect(server.log).toEqual(['write a,b,old', 'page']);
    expect(server.blocks.get('a')).toEqual({ type: 'paragraph', parentId: 'page-1', properties: { text: '1+' } });
    expect(server.blocks.get('old')).toMatchObject({ type: 'quote', properties: { text: '3' } });
    expect(server.page).toEqual({ title: 'T', metadata: { a: 1, b: 2 } });
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('saves at least every five seconds while someone types without a pause', async () => {
    const { server, clock, queue } = setUp();
    for (let time = 0; time < 5100; time += 100) {
      queue.enqueuePageMetaUpdate({ content: `${time}` });
      await clock.pass(100);
    }
    expect(server.log).toEqual(['page']);
  });

  it('builds a payload that is a function once, when the save starts', async () => {
    const { server, clock, queue } = setUp();
    let text = '';
    const buildPage = vi.fn(() => ({ content: text }));
    for (const letter of 'typed') {
      text += letter;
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
    queue.enqueueBlockCreation('a', block('old'));
    const saved = queue.flushQueue();
    await clock.pass(30);
    queue.enqueueBlockUpdate('a', block('new'));
    queue.enqueuePageMetaUpdate({ content: 'new' });
    await clock.pass(10);
    expect(await saved).toBe(true);
    expect(queue.getState()).toEqual({ pendingCount: 2, isSaving: false, lastError: null });
    await clock.pass(1000);
    expect(server.blocks.get('a')).toMatchObject({ properties: { text: 'new' } });
    expect(server.page).toEqual({ content: 'new' });
    expect(queue.getState().pendingCount).toBe(0);
  });

  it('keeps everything when a write fails three times, and sends it all again', async () => {
    const { server, clock, queue } = setUp();
    server.trouble = (request) => (request === 'remove c' ? 'before' : null);
    for (const id of ['a', 'b']) queue.enqueueBlockUpdate(id, block(id));
    queue.enqueueBlockDeletion('c');
    queue.enqueuePageMetaUpdate({ title: 'T' });
    const saved = queue.flushQueue();
    await clock.pass(2000);
    expect(server.log).toEqual(['write a,b', 'remove c']);
    await clock.pass(4200);
    expect(await saved).toBe(false);
    expect(server.log).toEqual(Array(3).fill(['write a,b', 'remove c']).flat());
    expect(queue.getState()).toEqual({
      pendingCount: 4,
      isSaving: false,
      lastError: expect.stringContaining('cannot be reached'),
    });
    server.trouble = () => null;
    server.log = [];
    queue.retry();
    await clock.pass(100);
    expect(server.log).toEqual(['write a,b', 'remove c', 'page']);
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('stores a new block whose first save failed while someone typed in it', async () => {
    const { server, clock, queue } = setUp();
    server.trouble = () => 'before';
    queue.enqueueBlockCreation('a', block('n'));
    await clock.pass(1000);
    queue.enqueueBlockUpdate('a', { properties: { text: 'new' } });
    await clock.pass(20_000);
    server.trouble = () => null;
    await clock.pass(60_000);
    expect(server.blocks.get('a')).toEqual({ ...block('new') });
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('says that a page is too long only when the server refuses it, and then not "saved"', async () => {
    const { server, clock, queue } = setUp();
    const content = 'x'.repeat(70_000);
    queue.enqueuePageMetaUpdate({ title: 'T', content });
    await clock.pass(1000);
    expect(server.page).toEqual({ title: 'T', content });
    expect(queue.getState().pendingCount).toBe(0);

    const save = server.save;
    server.save = async (patch, takeBlocks, isLeaving) => {
      if (typeof patch?.content === 'string' && patch.content.length > 65_535) {
        throw Object.assign(new Error('Too large'), { status: 413 });
      }
      return save(patch, takeBlocks, isLeaving);
    };
    queue.enqueuePageMetaUpdate({ title: 'U', content: `${content}y` });
    const saved = queue.flushQueue();
    await clock.pass(100);
    expect(await saved).toBe(false);
    expect(server.page).toEqual({ title: 'U', content });
    expect(queue.getState()).toEqual({ pendingCount: 1, isSaving: false, lastError: PAGE_TOO_LONG });
    queue.enqueuePageMetaUpdate({ content: 'short' });
    await clock.pass(1000);
    expect(server.page).toEqual({ title: 'U', content: 'short' });
    expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
  });

  it('writes nothing while the gate is closed', async () => {
    const { server, queue } = setUp();
    queue.configure({ shouldGateCommit: async () => false });
    queue.enqueuePageMetaUpdate({ title: 'T' });
    expect(await queue.flushQueue()).toBe(false);
    expect(server.log).toEqual([]);
    expect(queue.getState().pendingCount).toBe(1);
  });

  it('ends with what the screen shows, whatever fails on the way', async () => {
    for (let seed = 1; seed <= 60; seed++) {
      let state = seed;
      const random = (below: number) => {
        state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
        return Math.floor((state / 2_147_483_648) * below);
      };
      const { server, clock, queue } = setUp();
      server.trouble = () => (['before', 'after', null, null] as const)[random(4)] ?? null;
      const shown = new Map<string, string>();
      const trashed = new Map<string, string>();
      for (let edit = 0; edit < 200; edit++) {
        const id = `b${random(8)}`;
        const text = `${edit}`;
        if (!shown.has(id)) {
          // Undo brings a deleted block back as it was; otherwise it is a new one.
          shown.set(id, trashed.get(id) ?? text);
          queue.enqueueBlockCreation(id, block(shown.get(id) ?? ''));
        } else if (random(3) === 0) {
          trashed.set(id, shown.get(id) ?? '');
          shown.delete(id);
          queue.enqueueBlockDeletion(id);
        } else {
          shown.set(id, text);
          queue.enqueueBlockUpdate(id, { properties: { text } });
        }
        const page = [...shown].join();
        queue.enqueuePageMetaUpdate({ content: page });
        await clock.pass(random(1500));
        const { pendingCount, isSaving, lastError } = queue.getState();
        if (pendingCount === 0 && !isSaving && !lastError) expect(server.page.content, `seed ${seed}`).toBe(page);
      }
      server.trouble = () => null;
      await clock.pass(120_000);
      expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null });
      const stored = [...server.blocks].map(([id, { properties }]) => [id, properties]).sort();
      expect(stored, `seed ${seed}`).toEqual([...shown].map(([id, text]) => [id, { text }]).sort());
    }
  });
});
