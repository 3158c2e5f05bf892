import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiError } from '../../core/backend/apiRequest';
import { signInAs } from '../../core/testing/signInAs';
import { createBlockOperations } from '../../editor/page/blockOperations';
import { PageEditor } from '../../editor/page/pageEditor';
import { parseBlockList } from '../../shared/blockContent';
import { getTextRuns } from '../../shared/blocks/blocks';
import { caretAt } from '../../shared/blocks/textSelection';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import type { EditorBlock, JsonRecord } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { Random } from '../testing/random';
import { TextServer } from '../testing/textServer';
import { PageDocument } from './pageDocument';

const PAGES = Number(process.env.TWO_WINDOW_PAGES ?? 12);
const EDITS = 150;

let server: TextServer;

vi.mock('../../core/backend/BackendClient', () => ({
  BackendClient: {
    auth: { ensureFreshSession: async () => ({ data: { session: null } }) },
    from: () => ({ select: () => ({ eq: () => ({ maybeSingle: async () => ({ data: server.record }) }) }) }),
  },
}));
vi.mock('../live/tableChanges', () => ({
  subscribeToTable: (_wanted: unknown, onChange: never) => {
    server.listeners.add(onChange);
    return () => server.listeners.delete(onChange);
  },
}));
vi.mock('./pageApi', () => ({ getPageViaApi: (id: string) => server.send(() => server.read(), id), pagePath: String }));
vi.mock('./pageWrites', async (original) => ({
  ...(await original<typeof import('./pageWrites')>()),
  updatePage: (id: string, patch: JsonRecord) => server.send(() => server.write(patch), id),
}));

beforeEach(() => {
  signInAs('ann');
  vi.useFakeTimers();
  vi.stubGlobal('document', new EventTarget());
  for (const level of ['error', 'warn', 'info'] as const) vi.spyOn(logger, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A word as it is begun, and with the letter that comes later. */
const WORD = /w\d+z?/g;
const textOf = (block: EditorBlock) => runsToText(getTextRuns(block));
const wordsIn = (blocks: readonly EditorBlock[]) =>
  blocks.flatMap((block) => textOf(block).match(WORD) ?? []).map((word) => word.replace('z', ''));

/** All words that were ever typed are different. */
interface Words {
  typed: string[];
  removed: Set<string>;
}

/** One window, and somebody who does there whatever comes to mind. */
class Writer {
  /** Each window has its own name for the page, by which the server knows who is gone. */
  readonly document = new PageDocument({ ...server.read(), id: generateUuid() }, 'ann');
  readonly #editor = new PageEditor(this.document, {
    isLocked: () => false,
    notify: () => {},
    focusBlockElement: () => {},
    selectText: () => {},
    showBlocks: () => {},
    hasFocus: () => true,
    isWriting: () => true,
  });
  readonly #operations = createBlockOperations(this.#editor);
  readonly #stops = [this.#editor.follow(), this.document.hold(() => {})];
  readonly #own: string[] = [];
  #begun: string | undefined;
  #isHidden = false;

  constructor(
    readonly random: Random,
    readonly words: Words,
  ) {}

  /** Each letter of `kinds` stands for something that may be done. */
  edit(kinds: string): void {
    const { random } = this;
    const { blocks } = this.document;
    const block = random.pick(blocks);
    const begun = this.#begun;
    const line = begun && blocks.find((one) => textOf(one).match(WORD)?.includes(begun));
    this.#begun = undefined;
    if (this.#isHidden) document.dispatchEvent(new Event('visibilitychange'));
    this.#isHidden = false;
    if (line) this.#write(line, textOf(line).replace(new RegExp(`${begun}(?!\\d)`), `${begun}z`));
    else if (block) this.#change(block, kinds[random.below(kinds.length)]);
  }

  #change(block: EditorBlock, kind: string | undefined): void {
    const { random, words } = this;
    const text = textOf(block);
    const ends = Array.from(text.matchAll(WORD), ({ index, 0: word }) => index + word.length);
    const place = random.pick([0, ...ends]) ?? 0;
    if (kind === 't') {
      const word = `w${words.typed.length}`;
      words.typed.push(word);
      this.#own.push(word);
      this.#begun = word;
      this.#write(block, `${text.slice(0, place)} ${word}${text.slice(place)}`);
    } else if (kind === 'h') {
      this.#isHidden = true;
      this.document.sendUnsaved();
    } else if (kind === 'u') this.#undo();
    else if (kind === 'e') this.#editor.split(caretAt(block.id, place));
    else if (kind === 'b') this.#editor.merge(block.id, 'backward');
    else if (kind === 'm') this.#operations.handleMoveBlock(block.id, random.chance(0.5) ? 'up' : 'down');
    else if (kind === 'r' && this.document.blocks.length > 3) {
      for (const word of wordsIn([block])) words.removed.add(word);
      this.#operations.handleDeleteBlock(block.id);
    } else if (kind === 'd') {
      // Two who rewrite the same words at once are no matter of this.
      const word = random.pick(this.#own.filter((own) => text.match(WORD)?.includes(`${own}z`)));
      if (!word) return;
      words.removed.add(word);
      this.#write(block, text.replace(` ${word}z`, ''));
    }
  }

  /** Takes the last step back, or brings it back. */
  #undo(): void {
    const before = wordsIn(this.document.blocks);
    this.#editor.history(this.random.chance(0.7) ? 'undo' : 'redo');
    const after = wordsIn(this.document.blocks);
    for (const word of before) if (!after.includes(word)) this.words.removed.add(word);
  }

  #write(block: EditorBlock, text: string): void {
    this.#editor.handleBlockChange(block.id, { children: [{ text }] });
  }

  /** Closes the window. What it has sent is still on its way. */
  async close(): Promise<void> {
    this.document.sendUnsaved();
    this.document.sendUnsaved();
    await vi.advanceTimersByTimeAsync(0);
    server.gone.add(this.document.pageId);
    this.leave();
  }

  leave(): void {
    for (const stop of this.#stops) stop();
  }
}

async function writeTogether(seed: number, kinds: string, trouble: number) {
  const random = new Random(seed);
  const lines = ['one', 'two', 'three', 'four'].map((id) => ({
    id,
    type: 'paragraph',
    children: [{ text: ` ${id}` }],
  }));
  server = new TextServer(lines, random, new ApiError('', 409, 'block_update_conflict'));
  server.trouble = trouble;
  const words: Words = { typed: [], removed: new Set() };
  const writers = [new Writer(random, words), new Writer(random, words)];
  for (let edit = 0; edit < EDITS; edit += 1) {
    const index = random.below(writers.length);
    if (kinds.includes('x') && random.chance(0.05)) {
      await writers[index]?.close();
      writers[index] = new Writer(random, words);
    } else writers[index]?.edit(kinds);
    await vi.advanceTimersByTimeAsync(random.below(random.chance(0.1) ? 6000 : 700));
  }
  server.trouble = 0;
  await vi.advanceTimersByTimeAsync(120_000);
  // Nothing of this page goes on beside the next one.
  vi.clearAllTimers();
  for (const writer of writers) writer.leave();
  const stored = parseBlockList(server.read().content) as EditorBlock[];
  const found = wordsIn(stored);
  return {
    lost: words.typed.filter((word) => !found.includes(word) && !words.removed.has(word)),
    doubled: found.filter((word, index) => found.indexOf(word) !== index),
    areSame: writers.every(({ document }) => document.blocks.map(textOf).join('\n') === stored.map(textOf).join('\n')),
  };
}

test.each([
  ['write', 't', 0.25],
  ['write, break and join lines', 'tttebd', 0],
  ['write, break and join lines on a bad line', 'tttebd', 0.25],
  ['also move and delete lines on a bad line', 'tttteebbdrm', 0.25],
  ['also close', 'tttebdx', 0],
  ['write, are hidden for a moment and close', 'tttebdhx', 0],
  ['write, are hidden and take steps back on a bad line', 'tttteebbdrmhu', 0.25],
  ['do all of this', 'tttteebbdrmhux', 0],
])(
  'no word is lost or doubled when two windows %s in one page',
  { timeout: 600_000 },
  async (_what, kinds, trouble) => {
    for (let seed = 1; seed <= PAGES; seed += 1) {
      expect(await writeTogether(seed, kinds, trouble), `page ${seed}`).toEqual({
        lost: [],
        doubled: [],
        areSame: true,
      });
    }
  },
);
