// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useSyncExternalStore } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { keepOthersWords } from '../../../server/api/pages/pageChanges';
import { signInAs } from '../../core/testing/signInAs';
import { reportSavedPage } from '../../data/live/savedPages';
import { openDocument, type PageDocument } from '../../data/pages/pageDocument';
import { Random } from '../../data/testing/random';
import { samplePage } from '../../data/testing/samplePage';
import { logger } from '../../shared/logger';
import type { JsonRecord, PageRecord } from '../../shared/records';
import { EditorContext } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { NotionPageHeader } from './PageHeader';

/**
 * More seeds try more typing rhythms; each seed stands for one run that can be repeated.
 */
const SEEDS = Number(process.env.LOST_EDIT_SEEDS ?? 10);

/** Half a second away, and slow to answer. */
const server = vi.hoisted(() => ({ page: {} as PageRecord, losesRequest: (): boolean => false }));

// Nothing arrives by live changes here; the words of somebody else come in through reportSavedPage
// instead.
vi.mock('../../data/live/tableChanges', () => ({ subscribeToTable: () => () => {} }));
vi.mock('../../core/backend/apiRequest', async (load) => ({
  ...(await load<object>()),
  // A request can get lost on either leg. Lost in the first 500 ms, the title was never stored;
  // lost in the 2000 ms after that, it was stored but the sender sees the same error and cannot
  // tell the difference.
  async apiRequest(_path: string, { body }: { body: JsonRecord }) {
    const travel = async (milliseconds: number) => {
      await new Promise((resolve) => setTimeout(resolve, milliseconds));
      if (server.losesRequest()) throw new TypeError('Failed to fetch');
    };
    await travel(500);
    // The title is merged with what the server holds at this moment, not with what it held when
    // the request was sent.
    const answer = storeTitle(String(keepOthersWords({ title: server.page.title }, body).title));
    await travel(2000);
    return answer;
  },
}));

/**
 * Each store moves the time on by one second, so that a later version always carries a later date,
 * however fast the steps follow each other.
 */
function storeTitle(title: string): PageRecord {
  const updated_at = new Date(Date.parse(server.page.updated_at) + 1000).toISOString();
  server.page = { ...server.page, title, properties: { title }, updated_at };
  return server.page;
}

function Header({ open }: { open: PageDocument }) {
  const page = useSyncExternalStore(open.subscribe, () => open.page);
  const changeTitle = (title: string) => open.changeTitle(title);
  // Only these are used.
  const chrome = { page, isLocked: false, hasContent: true, changeTitle } as unknown as PageChrome;
  return (
    <EditorContext value={{ editor: { document: open } } as never}>
      <NotionPageHeader chrome={chrome} showDescriptionControl={false} />
    </EditorContext>
  );
}

const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

beforeEach(() => {
  signInAs('ann');
  vi.useFakeTimers();
  for (const level of ['error', 'warn'] as const) vi.spyOn(logger, level).mockImplementation(() => {});
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/** Types a title and corrects it twice. Somebody else may put a word before it meanwhile. */
async function writeTitle(id: string, random: Random, hasOthers: boolean): Promise<void> {
  server.page = samplePage(id, { title: '', content: '[]' });
  const open = openDocument(server.page, 'ann');
  open.hold(() => {});
  render(<Header open={open} />);
  const field = screen.getByLabelText<HTMLTextAreaElement>('Page title');
  act(() => field.focus());
  let typed = '';
  let othersWait = hasOthers;
  for (const wanted of ['Rome in May', 'Rome by train', 'Rome in May']) {
    while (typed !== wanted) {
      // One key at a time: from "Rome in May" to "Rome by train" it deletes back to "Rome ", which
      // the new title starts with, and then types "by train".
      typed = wanted.startsWith(typed) ? wanted.slice(0, typed.length + 1) : typed.slice(0, -1);
      fireEvent.change(field, { target: { value: field.value.startsWith('Our ') ? `Our ${typed}` : typed } });
      // Mostly a short pause, but about one in ten may last up to some four seconds, long enough
      // for a save to be answered between two keys.
      await pass(50 + random.below(random.chance(0.1) ? 4000 : 200));
      expect(field.value.replace(/^Our /, ''), id).toBe(typed);
      // Happens at most once in a run, and only after a first title has reached the server.
      if (othersWait && server.page.title !== '' && random.chance(0.1)) {
        othersWait = false;
        act(() => reportSavedPage(storeTitle(`Our ${server.page.title}`)));
      }
      if (typed.endsWith(' ') || random.chance(0.95)) continue;
      act(() => field.blur());
      await pass(random.below(500));
      act(() => field.focus());
    }
  }
  // Leaves a minute for outstanding saves and repeated attempts before the two sides are compared.
  await pass(60_000);
  // Chance may have kept the other writer silent, and then no "Our" is expected.
  const title = hasOthers && !othersWait ? 'Our Rome in May' : 'Rome in May';
  expect([field.value, server.page.title], id).toEqual([title, title]);
  cleanup();
}

// The number is the chance of loss for each leg of a request, not for the request as a whole.
it.each([
  ['late', 0, false],
  ['late or never', 0.3, false],
  ['late, while somebody else writes there', 0, true],
  ['late or never, while somebody else writes there', 0.3, true],
])('a title reads as it was typed when answers come %s', async (how, lost, hasOthers) => {
  for (let seed = 0; seed < SEEDS; seed += 1) {
    const random = new Random(seed);
    // Draws from the same generator as the typing, so the seed fixes keys, pauses and losses
    // together.
    server.losesRequest = () => random.chance(lost);
    await writeTitle(`${how} ${seed}`, random, hasOthers);
  }
});
