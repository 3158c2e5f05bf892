/*
 * Lets writers make random edits to pages at the same time, while requests fail and the server is
 * crashed under them, and checks that no edit is lost. Each seed gives one page and one writer.
 * `openPage` creates the page, `write` alternates bursts of edits with pauses, and `PageWriter`
 * does the edits and compares the screen with the server whenever the page claims to be saved. The
 * server, the network and the loaded services are shared by all writers, and `beforeAll` must set
 * them up in that order.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TEST_PASSWORD } from '../../../server/testing';
import type { EditorBlock } from '../../shared/records';
import type { PageDocument, TextReader } from '../pages/pageDocument';
import { BadNetwork } from '../testing/badNetwork';
import { type KillableServer, startKillableServer } from '../testing/killableServer';
import { quickClock } from '../testing/quickClock';
import { Random } from '../testing/random';

/**
 * One seed is one page with its own writer, so a larger value gives more pages, not longer runs.
 * The time limit of the test grows with it.
 */
const SEEDS = Number(process.env.LOST_EDIT_SEEDS ?? 10);
const EDITS = 2000;
/** Pages that are edited at the same time: a crash of the server hits all of them. */
const AT_ONCE = 10;

const pause = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds));

let server: KillableServer;
let network: BadNetwork;
let services: Awaited<ReturnType<typeof loadServices>>;

/**
 * The modules are imported here and not at the top, so that they are first evaluated after
 * `beforeAll` has stubbed the addresses and `fetch`. The imports at the top of these modules are
 * types only, which load nothing.
 */
async function loadServices() {
  const { BackendClient } = await import('../../core/backend/BackendClient');
  const { logger } = await import('../../shared/logger');
  const { addDocument } = await import('../pages/openPages');
  const { openPageQueue, PageDocument, pageServices } = await import('../pages/pageDocument');
  const { PageService } = await import('../pages/PageService');
  const { mergePageChildrenIntoContent } = await import('../../shared/pageRecords');
  const { error } = await BackendClient.auth.signInWithPassword({ email: server.user.email, password: TEST_PASSWORD });
  if (error) throw error;
  return {
    ...{ logger, addDocument, openPageQueue, PageDocument, pageServices, PageService, mergePageChildrenIntoContent },
  };
}

beforeAll(async () => {
  server = await startKillableServer();
  vi.stubEnv('VITE_BACKEND_URL', server.address);
  vi.stubEnv('VITE_API_BASE_URL', server.address);
  network = new BadNetwork(new Random(1));
  vi.stubGlobal('fetch', network.fetch);
  services = await loadServices();
}, 60_000);

// The server is still undefined when it failed to start, and then there is nothing to close.
afterAll(() => server?.close());

/** Someone who edits one thing and knows what their screen shows. */
interface Writer {
  edit(): void;
  shown(): unknown;
  /** What another window would load now. */
  stored(): Promise<unknown>;
  saysSaved(): boolean;
  /** Leaves and opens the same thing again at once: it must look as it did. */
  reopen(): Promise<void>;
  /** Waits until everything is saved. */
  finish(): Promise<void>;
}

type Shown = [id: string, type: string, text: string][];

/**
 * A child without text counts as an empty string, so children with the texts "ab", none and "c"
 * give "abc".
 */
const textOf = ({ children = [] }: EditorBlock) =>
  children.map((child) => ('text' in child ? String(child.text) : '')).join('');

const parse = (content: string | undefined): Shown =>
  JSON.parse(content ?? '[]').map((block: EditorBlock) => [block.id, block.type, textOf(block)]);

/** Does to a page what its editor does, and remembers what the screen shows. */
class PageWriter implements Writer, TextReader {
  /**
   * A stack: the block removed last comes back first, with the index that it had when it was
   * removed.
   */
  readonly #removed: { block: EditorBlock; index: number }[] = [];
  #close: () => void;

  constructor(
    readonly document: PageDocument,
    readonly random: Random,
  ) {
    this.#close = document.hold(() => {});
  }

  /** Nobody else writes here. */
  showText(isOwn: boolean): void {
    if (!isOwn) throw new Error('The text was changed by somebody else.');
  }
  forgetHistory(): void {}

  shown = (): Shown => this.document.blocks.map((block) => [block.id, block.type, textOf(block)]);

  async stored(): Promise<Shown> {
    // Asks until there is a good reply. A refused request and a broken connection both lead to
    // another try after 50 ms, so a crash delays the comparison but does not fail it.
    for (;;) {
      try {
        const reply = await network.connection(
          `${server.address}/api/v1/pages/${this.document.pageId}?include=children`,
          {
            headers: { Authorization: `Bearer ${server.user.accessToken}` },
          },
        );
        if (reply.ok) {
          const page = await reply.json();
          // The blocks come as children beside the content. They are merged first, so that the
          // result has the same form as `shown` and can be compared with it directly.
          return parse(services.mergePageChildrenIntoContent(page, page.children).content);
        }
      } catch {
        // The server is just starting again.
      }
      await pause(50);
    }
  }

  saysSaved = (): boolean => this.document.isSaved && this.document.queue.getState().lastError === null;

  edit(): void {
    const { random } = this;
    const { blocks } = this.document;
    const index = random.below(blocks.length);
    const block = blocks[index];
    const kind = random.next();
    // An empty page has no block to work on, so any draw inserts one. Otherwise the draw picks the
    // first limit above it: 0.05 inserts, 0.08 removes, 0.11 undoes a removal, 0.13 moves, 0.16
    // types a letter and may change the type, and 0.5 only types.
    if (!block || kind < 0.06) this.#insert(random.below(blocks.length + 1), newBlock());
    else if (kind < 0.1) this.#remove(index, block);
    else if (kind < 0.12) this.#undoRemoval();
    else if (kind < 0.15) {
      // The block is taken out and put back with the same id, which makes this a move. The new
      // place is drawn from the shorter list, and the added one lets it land at the very end.
      const rest = blocks.toSpliced(index, 1);
      this.#write(rest.toSpliced(random.below(rest.length + 1), 0, block));
    } else {
      // Adds one letter from a to z, as 97 is the code of "a" and the draw adds 0 to 25. The text
      // of all children ends up in a single child.
      const children = [{ text: textOf(block) + String.fromCharCode(97 + random.below(26)) }];
      const type = kind < 0.18 ? (random.pick(['quote', 'heading-1', 'paragraph']) ?? '') : block.type;
      this.#write(blocks.with(index, { ...block, type, children }));
    }
  }

  async reopen(): Promise<void> {
    // Lets go of the document before loading, as leaving the page would. Nothing is edited until
    // the load is compared, so `before` stays what the screen showed.
    this.#close();
    const before = this.shown();
    for (;;) {
      // Only a failed load is tried again. The comparison stands outside the catch, so a page that
      // loads with other blocks fails the test at once.
      const page = await services.PageService.getPage(this.document.pageId).catch(() => null);
      if (page) {
        expect(parse(page.content), 'reopened page').toEqual(before);
        break;
      }
      await pause(20);
    }
    this.#close = this.document.hold(() => {});
  }

  async finish(): Promise<void> {
    // There is no limit here: edits that can never be saved show up as a timeout of the test.
    while (!this.saysSaved()) {
      this.document.queue.retry();
      await pause(20);
    }
    this.#close();
  }

  #write(blocks: EditorBlock[]): void {
    this.document.edit(blocks, this);
  }

  #insert(index: number, block: EditorBlock): void {
    this.#write(this.document.blocks.toSpliced(index, 0, block));
  }

  #remove(index: number, block: EditorBlock): void {
    this.#removed.push({ block, index });
    this.#write(this.document.blocks.toSpliced(index, 1));
  }

  #undoRemoval(): void {
    const removed = this.#removed.pop();
    // The page may have become shorter since: a block removed at index 5 goes to index 3, the end,
    // when only three blocks are left.
    if (removed) this.#insert(Math.min(removed.index, this.document.blocks.length), removed.block);
  }
}

const newBlock = (): EditorBlock => ({
  id: crypto.randomUUID(),
  type: 'paragraph',
  properties: {},
  children: [{ text: '' }],
});

async function openPage(random: Random): Promise<Writer> {
  const created = await network.connection(`${server.address}/api/v1/pages`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${server.user.accessToken}` },
    body: JSON.stringify({ title: 'Page', content: '[]' }),
  });
  const document = new services.PageDocument(await created.json(), server.user.id, {
    ...services.pageServices,
    openQueue: (opened) => services.openPageQueue(opened, quickClock(100)),
    follow: () => () => {},
  });
  services.addDocument(document);
  return new PageWriter(document, random);
}

/** One person at work for a while. Gives how often "Saved" was shown and found to be true. */
async function write(seed: number, writer: Writer): Promise<number> {
  // The writer draws its edits from another generator with the same seed. How long the pauses take
  // or how often "Saved" appears therefore does not change which edits are made.
  const random = new Random(seed);
  let checked = 0;
  const check = async () => {
    if (!writer.saysSaved()) return;
    // The stored page is fetched first and the screen is read after it. That is sound because this
    // writer waits for the check and makes no edit meanwhile.
    expect(await writer.stored(), `"Saved" with seed ${seed}`).toEqual(writer.shown());
    checked += 1;
  };
  for (let edits = 0; edits < EDITS; ) {
    // A burst runs without a pause, so its edits reach the queue together. It also stops at the
    // total: after 1990 edits, a burst of 40 makes only 10.
    for (let burst = 1 + random.below(80); burst > 0 && edits < EDITS; burst--, edits++) writer.edit();
    await pause(random.below(60));
    // Now and then the writer looks up and waits for "Saved", though not for ever.
    for (let wait = random.chance(0.3) ? 100 : 0; wait > 0 && !writer.saysSaved(); wait--) await pause(10);
    await check();
    if (random.chance(0.05)) await writer.reopen();
  }
  await writer.finish();
  await check();
  return checked;
}

it('keeps every edit, whatever happens to the network and the server', { timeout: SEEDS * 30_000 }, async () => {
  // Failures are the point here.
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  // Set only now, because signing in during `beforeAll` is not tried again and an error there
  // would end the run.
  network.trouble = 0.12;
  const checked: number[] = [];
  for (let first = 1; first <= SEEDS; first += AT_ONCE) {
    // The last group may be smaller: 25 seeds run as 1 to 10, 11 to 20 and 21 to 25.
    const seeds = Array.from({ length: Math.min(AT_ONCE, SEEDS - first + 1) }, (_, index) => first + index);
    const opened = seeds.map(async (seed) => ({ seed, writer: await openPage(new Random(seed)) }));
    // Not awaited yet, so that the crashes below hit the writers at work.
    const writing = Promise.all((await Promise.all(opened)).map(({ seed, writer }) => write(seed, writer)));
    for (let crash = 0; crash < 3; crash++) {
      // Waits 1.5 seconds before a crash, or less when all writers are done. A writer that fails
      // ends the race with its error, so the test stops without the remaining crashes.
      await Promise.race([pause(1500), writing]);
      await server.crash();
    }
    checked.push(...(await writing));
  }
  // Each writer gives one count, and its last check adds at most one to it. Ten seeds must give
  // more than 20 in total, which the last checks alone cannot reach.
  expect(checked).toHaveLength(SEEDS);
  // "Saved" was shown on the way too, not only at the end.
  expect(checked.reduce((sum, count) => sum + count)).toBeGreaterThan(2 * SEEDS);
});
