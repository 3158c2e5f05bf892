/*
 * Fills one database with 10,000 rows and a view for each layout, then measures in the browser how
 * fast the layouts open, how fast they replace each other and what dragging a board card costs.
 * The keys of LAYOUTS tie it together: each is the type and name of a view, the entry clicked in
 * the view menu and the label of its figures. Opening is timed by a function that runs inside the
 * page, while switches and drags go through the watch that installWatch puts there. The drag comes
 * after the openings and needs the board fully loaded.
 */
import type { Page } from '@playwright/test';
import { startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from '../server/testing';
import { getDefaultViewFormat } from '../src/database/engine/layouts/layouts';
import { propertyStub } from '../src/database/engine/values/values';
import { launchUnthrottled } from './browser';
import { schema as engineSchema, makeRows } from './engineRows';
import { type Figure, median } from './measure';
import { installWatch } from './workspace';

const ROWS = 10_000;
const RUNS = 3;
const schema = [...engineSchema, { ...propertyStub('place', 'place'), property_position: 99 }];

/** What shows that a layout has content, and whether it waits for all rows. */
const LAYOUTS = {
  table: { content: 'tr[data-row-id]', needsAll: false },
  board: { content: '[data-column-id] article', needsAll: true },
  gallery: { content: 'article [class*=cover]', needsAll: false },
  list: { content: '.notion-db-list-density-comfortable article', needsAll: false },
  feed: { content: '[role=feed] article', needsAll: false },
  calendar: { content: '[data-day] article', needsAll: true },
  timeline: { content: '[data-drag-id^=move]', needsAll: true },
  chart: { content: 'g[role=button]', needsAll: true },
  dashboard: { content: 'section[data-size] button[title^=Task]', needsAll: true },
  map: { content: '[aria-label$="mapped places"] button', needsAll: true },
  form: { content: 'form[aria-label="New page"]', needsAll: false },
};

/**
 * Creates the database, its schema, its rows and its views in that order, and gives back the view
 * ids by layout name.
 */
async function fillDatabase(server: TestServer, user: TestUser): Promise<{ id: string; viewIds: Map<string, string> }> {
  const database = { title: 'Tasks', type: 'database', properties: { _needsSetup: false } };
  const { id } = await user.send<{ id: string }>('POST', '/v1/pages', database);
  await user.send('PUT', `/database-schema/${id}/reorder`, { properties: schema });
  // Due dates step by 7 days within a span of 365: index 0 falls 180 days before today, index 1 on
  // 173 before, index 53 wraps around to 174 before. As 7 and 365 share no factor, each day gets
  // 27 or 28 rows. Places spread over latitudes 41 to 59 and longitudes -20 to 20.
  const rows = makeRows(ROWS).map(({ properties }, index) => ({
    position: (index + 1) * 10,
    properties: {
      ...properties,
      // Every day of the open month is full.
      due: { start: new Date(Date.now() + (((index * 7) % 365) - 180) * 86_400_000).toISOString().slice(0, 10) },
      place: {
        type: 'place',
        name: `Site ${index}`,
        latitude: 50 + 9 * Math.sin(index),
        longitude: 20 * Math.cos(index * 1.7),
      },
    },
  }));
  // A single statement inserts all rows from one JSON parameter, which spares 10,000 requests, and
  // runs as the user who owns the database.
  await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
    sql.query(
      `insert into talvo_mindra.blocks (type, database_id, parent_id, position, properties)
       select 'database_row', $1, $1, position, properties
       from jsonb_to_recordset($2::jsonb) as row (position float8, properties jsonb)`,
      [id, JSON.stringify(rows)],
    ),
  );
  const viewIds = new Map<string, string>();
  for (const name of Object.keys(LAYOUTS)) {
    const format = { ...getDefaultViewFormat(name, schema), preview_properties: ['status', 'amount', 'tags'] };
    // The map's size before the insertion serves as the order, so table gets 0, board 1 and so on.
    const body = { name, view_type: name, format, config: { view_order: viewIds.size } };
    viewIds.set(name, (await user.send<{ view: { id: string } }>('POST', `/database-views/${id}`, body)).view.id);
  }
  return { id, viewIds };
}

/** Follows an address inside the app, and notes when the layout has content and when it has stopped loading. */
async function timeOpening({ path, content, needsAll }: { path: string; content: string; needsAll: boolean }) {
  // This body is sent to the browser as source text, so it may use only its argument and the
  // page's globals, nothing from this module.
  const start = performance.now();
  history.pushState(null, '', path);
  // pushState fires no popstate by itself, so the event is sent by hand for the app to notice the
  // new address.
  dispatchEvent(new PopStateEvent('popstate'));
  const until = async (isDone: () => unknown) => {
    while (!isDone()) await new Promise(requestAnimationFrame);
    // An animation frame callback runs before its frame is painted; the timeout moves the reading
    // of the clock behind it.
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  };
  const first = await until(() => document.querySelector(content));
  const isLoading = () =>
    /Loading rows|More rows are available/.test(document.querySelector('main')?.textContent ?? '');
  // Loading is checked only once content has shown. For a layout that does not wait for all rows,
  // both times are the same.
  return { first, complete: needsAll ? await until(() => !isLoading()) : first };
}

async function timed(page: Page, type: string, selector: string, act: () => Promise<unknown>): Promise<number> {
  // The watch must stand before act fires the event it waits for. Event and selector travel as
  // arguments because the page cannot see this function's variables.
  await page.evaluate(([event, shown]) => window.watch(event, () => document.querySelector(shown) !== null), [
    type,
    selector,
  ] as const);
  await act();
  return page.evaluate(() => window.watched);
}

async function switchTo(page: Page, name: string, content: string): Promise<number> {
  await page.getByRole('button', { description: 'Select database view' }).click();
  // Without the exact match, "board" would also find "dashboard".
  const entry = page.getByRole('dialog', { name: 'Database views' }).getByRole('button', { name, exact: true });
  // Only the click on the entry is timed; opening the menu is not part of the figure.
  const time = await timed(page, 'click', content, () => entry.click());
  await page.waitForTimeout(200);
  return time;
}

async function benchBoardDrag(page: Page) {
  const starts: number[] = [];
  let written = 0;
  page.on('request', (request) => {
    // Each matching request counts with the length of its JSON body, so one request that carries
    // 40 rows adds 40.
    const isUpsert = request.method() === 'POST' && request.url().includes('/rest/v1/blocks');
    if (isUpsert) written += request.postDataJSON().length;
  });
  for (let run = 0; run < RUNS; run += 1) {
    // Looked up anew in each run, since the drop before may have put another card first.
    const box = await page.locator(`${LAYOUTS.board.content} [data-drag-handle]`).first().boundingBox();
    if (!box) throw new Error('The board has no card.');
    await page.mouse.move(box.x + 10, box.y + 12);
    await page.mouse.down();
    // A move of 20 pixels right and 8 down starts the drag, and the time runs until the preview
    // shows a list.
    starts.push(
      await timed(page, 'pointermove', '[data-drag-preview] ul', () => page.mouse.move(box.x + 30, box.y + 20)),
    );
    await page.mouse.move(box.x + 120, box.y + 250, { steps: 4 });
    // Waiting begins before the button is released, otherwise a quick reply could be missed.
    const saved = page.waitForResponse(
      (reply) => reply.request().method() === 'POST' && reply.url().includes('/rest/v1/blocks'),
    );
    await page.mouse.up();
    await saved;
    await page.waitForTimeout(500);
  }
  // Three drops that write one row each give 1, which is just within the budget.
  return { start: median(starts), written: written / RUNS };
}

/** Every layout over 10,000 rows, in the whole application with the server behind it. */
export async function benchLayouts(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await launchUnthrottled();
  const figures: Figure[] = [];
  const add = (name: string, value: number, budget: number, unit = 'ms') =>
    figures.push({ name: `${name}, 10,000 rows`, value, unit, budget });
  try {
    const user = await server.signUp('layouts@example.com');
    const { id, viewIds } = await fillDatabase(server, user);
    const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1440, height: 900 } });
    // An init script runs again on each page load, so the watch survives the later calls of goto.
    await page.addInitScript(installWatch);
    await page.goto('/login');
    await page.getByLabel('Email').fill(user.email);
    await page.getByLabel('Password').fill(TEST_PASSWORD);
    await page.keyboard.press('Enter');
    await page.waitForURL(/dashboard/);
    // Needs the app's origin and the database's id, so it follows the login. switchTo depends on
    // the views being offered as a dropdown.
    await page.evaluate((key) => localStorage.setItem(key, 'dropdown'), `talvodocs:database-view-tabs:${id}`);

    for (const [name, layout] of Object.entries(LAYOUTS)) {
      const runs = [];
      for (let run = 0; run < RUNS; run += 1) {
        // A reload forgets the rows, so that each run asks the server.
        await page.goto('/dashboard');
        await page.getByRole('link', { name: 'Tasks' }).first().waitFor();
        // Spreading the layout hands its selector and needsAll to the function in the page.
        runs.push(
          await page.evaluate(timeOpening, { path: `/files/editor/${id}?view=${viewIds.get(name)}`, ...layout }),
        );
      }
      add(`${name}: first content`, median(runs.map(({ first }) => first)), 1000);
      if (layout.needsAll) add(`${name}: complete`, median(runs.map(({ complete }) => complete)), 3000);
    }

    await switchTo(page, 'board', LAYOUTS.board.content);
    // Rows still arriving would blur the drag's figures.
    await page.getByText('Loading rows').waitFor({ state: 'detached' });
    const drag = await benchBoardDrag(page);
    add('board: start of a drag', drag.start, 100);
    add('board: positions written by a drop', drag.written, 1, 'rows');

    const switches = new Map(Object.keys(LAYOUTS).map((name): [string, number[]] => [name, []]));
    // The first round loads the code of each layout.
    for (let run = 0; run <= RUNS; run += 1) {
      // Each layout is reached from the one before it, and table from form or, in the first round,
      // from the board left by the drag. No switch therefore leads to the layout already shown.
      for (const [name, { content }] of Object.entries(LAYOUTS)) {
        const time = await switchTo(page, name, content);
        // With RUNS at 3 there are four rounds, and rounds 1 to 3 count.
        if (run > 0) switches.get(name)?.push(time);
      }
    }
    for (const [name, times] of switches) add(`${name}: switch to it`, median(times), 100);
    return figures;
  } finally {
    await browser.close();
    await server.close();
  }
}
