// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { NamedChange } from '../../../core/backend/changeNames';
import { signInAs } from '../../../core/testing/signInAs';
import { createDatabaseOperations } from '../../../data/databases/databaseOperations';
import { Random } from '../../../data/testing/random';
import { logger } from '../../../shared/logger';
import { joinTypedTexts } from '../../engine/values/typedTexts';
import { createNewRows } from '../rows/newRows';
import { createRowStore } from '../stores/rowStore';
import { createSchemaStore } from '../stores/schemaStore';
import { property } from '../testing/fakeDatabase';
import { createCellSaves } from './cellSave';
import { showUnsavedCells } from './unsavedCells';

/**
 * More seeds try more orders of events. A seed fixes the random choices of its run, so a failing
 * one can be repeated.
 */
const SEEDS = Number(process.env.LOST_EDIT_SEEDS ?? 10);

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this object. `made`
 * is not emptied between runs.
 */
const server = vi.hoisted(() => ({
  note: '',
  revision: 0,
  made: new Set<string>(),
  losesRequest: (): boolean => false,
}));
/**
 * Each revision is one second later than the one before, so a newer row also has a newer
 * `updated_at`.
 */
const day = (revision: number) => new Date(Date.UTC(2026, 0, 1) + 1000 * revision).toISOString();
const storedRow = (id: string) => ({
  id,
  type: 'database_row' as const,
  database_id: 'tasks',
  updated_at: day(server.revision),
  properties: { note: server.note },
});

vi.mock('../../../core/backend/apiRequest', async (load) => ({
  ...(await load<object>()),
  async apiRequest(
    _path: string,
    { body, change }: { body: Record<'changes' | 'typed_over', never>; change: NamedChange },
  ) {
    // The round trip through JSON gives the server its own copy, as a network would: later changes
    // to the caller's objects do not reach it.
    const { changes, typed_over } = JSON.parse(JSON.stringify(body));
    // Used once for each way. A loss on the way there leaves the note untouched; a loss on the way
    // back means that the note was stored although the sender sees a failure.
    const travel = async (milliseconds: number) => {
      await new Promise((resolve) => setTimeout(resolve, milliseconds));
      if (server.losesRequest()) throw new TypeError('Failed to fetch');
    };
    await travel(500);
    const [id = ''] = Object.keys(changes);
    const { note } = joinTypedTexts(changes[id], typed_over[id], { note: server.note });
    // A change that is sent again under the same name is not stored twice. Otherwise a repeat
    // after a lost answer could undo what was written in between.
    if (!server.made.has(change.name)) store(String(note));
    server.made.add(change.name);
    // Taken before the answer travels, so it can be 2000 ms out of date when it arrives.
    const row = storedRow(id);
    await travel(2000);
    return { rows: [row] };
  },
}));

function store(note: string): void {
  server.note = note;
  server.revision += 1;
}

beforeEach(() => {
  signInAs('ann');
  vi.useFakeTimers();
  for (const level of ['error', 'warn'] as const) vi.spyOn(logger, level).mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

/** Writes in a cell again and again. Somebody else may put a word before it meanwhile. */
async function writeInCell(rowId: string, random: Random, hasOthers: boolean): Promise<void> {
  // Empties the note for this run, while the revision goes on rising.
  store('');
  const rows = createRowStore([storedRow(rowId)]);
  const operations = createDatabaseOperations('ann', () => {});
  const schema = createSchemaStore([property('note', 'text')]);
  const { saveCell } = createCellSaves({ rows, newRows: createNewRows(rows), schema, operations: () => operations });
  const stop = showUnsavedCells(rows);
  const shown = () => String(rows.getRow(rowId)?.properties.note);
  let othersWait = hasOthers;
  // "Rome" and "Rome in May" occur twice, so an old answer can carry the very text that is typed
  // again later.
  const versions = ['Rome', 'Rome in May', 'Rome by train', 'Rome', 'Rome in June', 'Rome in May'];
  for (const [at, words] of versions.entries()) {
    // Not awaited, so that saves overlap: a round trip takes 2500 ms, and a shorter pause leaves
    // the earlier one under way. Once the other person's "Our " is shown, it is typed along, as by
    // somebody who edits the text in front of them.
    void saveCell(rowId, 'note', shown().startsWith('Our ') ? `Our ${words}` : words, { isQuiet: true });
    await vi.advanceTimersByTimeAsync(random.below(4000));
    // Checked after every pause: no late answer may put an older text back.
    expect(shown().replace(/^Our /, ''), rowId).toBe(words);
    // This window learns of it from the answer to its next save.
    if (!othersWait || server.note === '' || at === versions.length - 1 || random.chance(0.5)) continue;
    // The others write once at most, after a first text has reached the server and before the last
    // version is typed, so that one more save follows.
    othersWait = false;
    store(`Our ${server.note}`);
  }
  // Faked time, long enough for failed saves to be sent again until window and server agree.
  await vi.advanceTimersByTimeAsync(300_000);
  // If the chance never came up, nobody else wrote and no "Our " is expected.
  const text = hasOthers && !othersWait ? 'Our Rome in May' : 'Rome in May';
  expect([shown(), server.note], rowId).toEqual([text, text]);
  stop();
}

it.each([
  ['late', 0, false],
  ['late or never', 0.3, false],
  ['late, while somebody else writes there', 0, true],
  ['late or never, while somebody else writes there', 0.3, true],
])('a cell reads as it was typed when answers come %s', async (how, lost, hasOthers) => {
  for (let seed = 0; seed < SEEDS; seed += 1) {
    const random = new Random(seed);
    // Drawn from the same generator as the pauses, so the seed decides the losses too. At 0.3 for
    // each way, about half of the attempts get through both: 0.7 × 0.7 = 0.49.
    server.losesRequest = () => random.chance(lost);
    // The row id names the case and the seed, and the checks show it when they fail.
    await writeInCell(`${how} ${seed}`, random, hasOthers);
  }
});
