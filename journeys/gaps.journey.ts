/*
 * Checks that screens which lost their connection catch up with what changed meanwhile. Each entry
 * of `gaps` describes one screen, and all of them are opened and prepared over a line that can be
 * cut, before it goes down once for all. The changes are then made directly at the server's
 * address, so they succeed while the browser is cut off. When the line is good again, each screen
 * is checked in a step of its own. Because the entries share one account and one outage, each
 * changes records that the others don't rely on.
 */
import type { Page } from '@playwright/test';
import type { JsonRecord, PageRecord } from '../src/shared/records';
import { expect, signIn, test } from './fixtures';
import { BadLine } from './randomDay/badLine';
import { createPage, createTable, runs } from './testData';

/** What a screen shows before its connection is lost, what others do meanwhile, and what it shows soon after its return. */
interface Gap {
  /**
   * A path within the product, resolved against the address of the line and not that of the
   * server.
   */
  at: string;
  /**
   * Has to be visible before the line is cut, which proves that the screen had loaded the old
   * state.
   */
  before: string | RegExp;
  /**
   * Brings the screen into a state that the returning connection must cope with, such as a
   * half-filled form.
   */
  prepare?: (screen: Page) => Promise<unknown>;
  meanwhile: () => Promise<unknown>;
  after: (screen: Page) => Promise<unknown>;
}

test('whoever was away sees what is stored within ten seconds after the connection is back', async ({
  browser,
  person,
  server,
}) => {
  // Eight screens are opened, cut off and checked in this one test.
  test.setTimeout(180_000);
  // Writes straight to the tables, for changes that the journey doesn't make through `person.api`.
  // The path is the message of the expectation, so a refusal tells which request it was.
  const table = async (path: string, row: JsonRecord, method = 'POST') => {
    const headers = { Authorization: `Bearer ${person.accessToken}`, 'Content-Type': 'application/json' };
    const url = `${server.address}/rest/v1/${path}`;
    expect((await fetch(url, { method, headers, body: JSON.stringify(row) })).ok, path).toBe(true);
  };
  const trash = (id: string | undefined) => person.api(`/v1/pages/${id}`, undefined, 'DELETE');
  const rename = (id: string, title: string) => person.api(`/v1/pages/${id}`, { title }, 'PUT');
  // The timeout is the promise in the test's title. The first match is enough, as a text may stand
  // in several places.
  const see = (screen: Page, text: string | RegExp) =>
    expect(screen.getByRole('main').getByText(text).first()).toBeVisible({ timeout: 10_000 });
  // Matches the whole text, so a longer one that merely contains it doesn't count as still being
  // there.
  const miss = (screen: Page, text: string) =>
    expect(screen.getByRole('main').getByText(text, { exact: true })).toHaveCount(0, { timeout: 10_000 });

  const letter = await createPage(person, 'Letter', ['Dear Ada']);
  const [jobs, stock, tools] = [
    await createTable(person, 'Jobs', 3),
    await createTable(person, 'Stock', 1),
    await createTable(person, 'Tools', 1),
  ];
  const bills = await createTable(person, 'Bills', 2);
  const relation = { property_id: 'bills', property_name: 'Bills', property_type: 'relation' };
  const total = { property_id: 'total', property_name: 'Total', property_type: 'rollup' };
  // The rollup follows the relation `bills` and adds up `amount`, so the relation is created
  // before it in the loop below.
  const sum = { relation_property_id: 'bills', rollup_property_id: 'amount', function: 'sum' };
  for (const property of [
    { ...relation, property_config: { database_id: bills.id } },
    { ...total, property_config: sum },
  ])
    await person.api('/database-schema/', { database_id: jobs.id, ...property });
  // Both bills are linked to the first job, so a change to either one reaches that job's total.
  const pairs = bills.rowIds.map((to_page_id) => ({ from_page_id: jobs.rowIds[0], to_page_id }));
  await person.api('/database-schema/relations/links', { property_id: 'bills', action: 'add', pairs });

  const [garden, shed] = [await createPage(person, 'Garden', ['Flowers']), await createPage(person, 'Shed', ['Rakes'])];
  const cards = [garden, shed].map((page_id) => ({
    ...{ id: crypto.randomUUID(), type: 'page_link', page_id, children: [{ text: '' }] },
    properties: { page_id, display_variant: 'preview' },
  }));
  const links = await createPage(person, 'Links', [], { content: JSON.stringify(cards) });
  const shown = { id: crypto.randomUUID(), type: 'database_embed', properties: { database_id: tools.id } };
  const shop = await createPage(person, 'Shop', [], { content: JSON.stringify([shown]) });
  const returning = await createPage(person, 'Returning', ['Words']);
  // This page starts in the trash, unlike the others, because its gap is about coming back.
  await trash(returning);
  const chat = crypto.randomUUID();
  const message = (id: string, text: string) => ({ id, sender: 'user', text, timestamp: new Date().toISOString() });
  await table('chat_sessions', { session_id: chat, title: 'Talk', messages: [message('1', 'Good morning')] });

  const editor = (id: string | undefined) => `/files/editor/${id}`;
  const gaps: Record<string, Gap> = {
    'the text of a page': {
      at: editor(letter),
      before: 'Dear Ada',
      async meanwhile() {
        const { content } = await person.api<PageRecord>(`/v1/pages/${letter}`);
        // The content travels as one string, so the whole of it is read, changed in one place and
        // sent back.
        await person.api(`/v1/pages/${letter}`, { content: content?.replace('Dear Ada', 'Dear Ben') }, 'PUT');
      },
      after: (screen) => see(screen, 'Dear Ben'),
    },
    'a table while somebody writes in it': {
      at: editor(jobs.id),
      before: 'Row 3',
      async prepare(screen) {
        await screen.locator(`[data-row-id="${jobs.rowIds[2]}"] [data-property-id="note"]`).click();
        // The text is left without Enter, so the cell is still being edited when the line goes
        // down.
        await screen.keyboard.type('half a sen');
      },
      async meanwhile() {
        await trash(jobs.rowIds[1]);
        await person.api('/v1/blocks', {
          type: 'database_row',
          database_id: jobs.id,
          properties: { title: runs('New') },
        });
      },
      async after(screen) {
        await see(screen, 'New');
        await miss(screen, 'Row 2');
        // The new rows must not take away the focus or replace what was typed but not yet
        // finished.
        await expect(screen.locator(':focus')).toHaveValue('half a sen');
      },
    },
    'related rows on the page of a row': {
      at: editor(jobs.rowIds[0]),
      before: /^Properties/,
      async prepare(screen) {
        // The related rows are looked for only after this press on the properties button.
        await screen.getByRole('button', { name: /^Properties/ }).click();
        await see(screen, 'Row 2');
      },
      meanwhile: () =>
        table(`blocks?id=eq.${bills.rowIds[1]}`, { properties: { title: runs('Paint'), amount: 41 } }, 'PATCH'),
      async after(screen) {
        await see(screen, 'Paint');
        // The total is the sum of both linked bills: 41 from the changed one and 1 from the other.
        await see(screen, '42');
      },
    },
    'links to pages': {
      at: editor(links),
      before: 'Rakes',
      // One linked page is renamed and the other trashed, so both cards have to change, each in
      // its own way.
      meanwhile: () => Promise.all([rename(garden, 'Orchard'), trash(shed)]),
      async after(screen) {
        await see(screen, 'Orchard');
        await see(screen, 'In the trash');
      },
    },
    'a database that went to the trash': {
      at: editor(stock.id),
      before: 'Row 1',
      async prepare(screen) {
        // Leaves the form for a new property open and filled in, so the deletion arrives while
        // somebody is working in it.
        await screen.getByRole('button', { name: 'Show or hide database properties' }).click();
        await screen.getByRole('button', { name: 'New property', exact: true }).click();
        await screen.getByLabel('Property Name').fill('Color');
      },
      meanwhile: () => trash(stock.id),
      async after(screen) {
        await expect(screen.getByRole('alert')).toHaveText(/This database was deleted/, { timeout: 10_000 });
        // The form has to stay open with its notice, but nothing may be created in a deleted
        // database. Only after Cancel is the page behind it checked.
        await expect(screen.getByRole('button', { name: 'Create', exact: true })).toBeDisabled();
        await screen.getByRole('button', { name: 'Cancel', exact: true }).click();
        await see(screen, 'This database is in the trash.');
        await screen.getByRole('button', { name: 'New page', exact: true }).last().click();
        await expect(screen.getByText('This page is read-only')).toBeVisible();
      },
    },
    'a database on another page that went to the trash': {
      at: editor(shop),
      before: 'Row 1',
      meanwhile: () => trash(tools.id),
      after: (screen) => see(screen, 'This database is in the trash.'),
    },
    'a page that was restored': {
      at: editor(returning),
      before: 'This page is in the trash.',
      meanwhile: () => table(`blocks?id=eq.${returning}`, { in_trash: false }, 'PATCH'),
      async after(screen) {
        // The notice has to go before the click, and the focus afterwards shows that the page can
        // be edited again, not just read.
        await miss(screen, 'This page is in the trash.');
        await screen.getByText('Words', { exact: true }).click();
        await expect(screen.locator('.rich-text-editor')).toBeFocused();
      },
    },
    'an open chat': {
      at: `/ai-chat?session=${chat}`,
      before: 'Good morning',
      meanwhile: () =>
        table(
          `chat_sessions?session_id=eq.${chat}`,
          {
            messages: [message('1', 'Good morning'), message('2', 'Good night')],
            updated_at: new Date().toISOString(),
          },
          'PATCH',
        ),
      after: (screen) => see(screen, 'Good night'),
    },
  };

  const line = await BadLine.open(server.address, '', () => {});
  const context = await browser.newContext({ baseURL: line.address });
  // Signing in once is enough: all pages of a context share its storage, and so the session.
  await signIn(await context.newPage(), person);
  const screens = new Map<Gap, Page>();
  // Every screen has to be ready before the line is cut, since none could load afterwards.
  for (const gap of Object.values(gaps)) {
    const screen = await context.newPage();
    screens.set(gap, screen);
    await screen.goto(gap.at);
    await see(screen, gap.before);
    await gap.prepare?.(screen);
  }
  line.become('down');
  // These run one after another and are all finished before the line returns, so no screen can
  // learn of them while it is still connected.
  for (const { meanwhile } of Object.values(gaps)) await meanwhile();
  line.become('good');
  for (const [name, gap] of Object.entries(gaps)) {
    const screen = screens.get(gap);
    await test.step(name, async () => screen && gap.after(screen));
  }
  await context.close();
  line.close();
});
