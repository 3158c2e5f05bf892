/*
 * Measures how quickly the sidebar and the search respond in a workspace of 10,000 pages. A server
 * is filled with one statement, then a browser signs in five times and goes on with the last page
 * to list, click, drag and type. A script installed before each page loads takes the times inside
 * the browser, from the event itself to the frame that shows its result, so the delay between test
 * and browser does not count.
 */
import type { Browser, Page } from '@playwright/test';
import { startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from '../server/testing';
import { launchUnthrottled } from './browser';
import { type Figure, median } from './measure';

const PAGES = 10_000;

declare global {
  interface Window {
    /** Notes how long it takes from the next event of this type to the end of the frame that shows what it asked for. */
    watch: (type: string, isShown: () => boolean) => void;
    /**
     * Set anew by each call of `watch`, so read it before watching the next event.
     */
    watched: Promise<number>;
    /** When the sidebar first showed a page. */
    listedAt?: number;
  }
}

/**
 * Playwright sends the source of this function to the page, so it must not use anything from this
 * module.
 */
export function installWatch(): void {
  window.watch = (type, isShown) => {
    window.watched = new Promise((resolve) => {
      // Looks once per frame until the result is there. If it never shows, the promise stays open
      // and the caller waits.
      const look = (start: number) => {
        if (!isShown()) return requestAnimationFrame(() => look(start));
        // The message is handled after the frame's own work, so layout and painting are included.
        const channel = new MessageChannel();
        channel.port1.onmessage = () => resolve(performance.now() - start);
        channel.port2.postMessage(null);
      };
      // An event's `timeStamp` is on the same clock as `performance.now()`, so time the event
      // spent waiting for a busy page counts too.
      const onEvent = ({ timeStamp }: Event) => requestAnimationFrame(() => look(timeStamp));
      // Capturing on `window` comes ahead of handlers further down, which could stop the event.
      // `once` leaves later events of the type alone.
      window.addEventListener(type, onEvent, { once: true, capture: true });
    });
  };
  // Ends with the first row it finds, so `listedAt` is set once for each document.
  const pollForPages = () => {
    if (document.querySelector('.sidebar [data-row]')) window.listedAt = performance.now();
    else requestAnimationFrame(pollForPages);
  };
  requestAnimationFrame(pollForPages);
}

/** From the reply that signed the person in to the sidebar that shows their pages. */
function listTime(): number {
  const requests = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
  const signIn = requests.find(({ name }) => name.includes('/auth/v1/token'));
  // Both times count from the start of the same document. If the reply came at 400 ms and the list
  // at 650, the result is 250; if either is missing it is NaN and not a flattering number.
  return (window.listedAt ?? Number.NaN) - (signIn?.responseEnd ?? Number.NaN);
}

/**
 * `browser.newPage` opens a context of its own, so no sign-in carries over from an earlier page.
 * The script has to be added before `goto`, or it would miss this document.
 */
async function signIn(browser: Browser, address: string, email: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
  await page.addInitScript(installWatch);
  await page.goto(`${address}/login`);
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password').fill(TEST_PASSWORD);
  await page.keyboard.press('Enter');
  return page;
}

/** Response times of the sidebar and the search in a large workspace. */
async function benchNavigation(browser: Browser, address: string, email: string): Promise<Figure[]> {
  const loads: number[] = [];
  let page = await signIn(browser, address, email);
  // Five loads give the median something to work with. The fifth page is not closed, because the
  // rest of the measurements use it.
  for (let load = 1; ; load += 1) {
    await page.getByRole('button', { name: /^Show .* more/ }).waitFor();
    await page.waitForTimeout(1000);
    loads.push(await page.evaluate(listTime));
    if (load === 5) break;
    await page.close();
    page = await signIn(browser, address, email);
  }
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  const showAll = sidebar.getByRole('button', { name: /^Show .* more/ });

  // Watching has to start before the act, or the event would be missed. `isShown` is source text
  // that is evaluated in the page, and must be false beforehand, or the time would be that of a
  // frame in which nothing changed.
  const timed = async (type: string, isShown: string, act: () => Promise<unknown>) => {
    await page.evaluate(`watch('${type}', () => ${isShown})`);
    await act();
    // `evaluate` waits for the promise and gives back its number.
    return page.evaluate(() => window.watched);
  };
  const figure = (name: string, times: readonly number[], budget: number): Figure => ({
    name: `${name}, ${PAGES.toLocaleString('en')} pages`,
    value: median(times),
    unit: 'ms',
    budget,
  });

  const lists: number[] = [];
  for (let turn = 0; turn < 5; turn += 1) {
    // From the second turn on the list is open and has to be folded first, so that each click
    // opens it again.
    if (turn > 0) await sidebar.getByRole('button', { name: 'Show less' }).click();
    await page.waitForTimeout(300);
    const isListed = "document.querySelectorAll('.sidebar section:last-child [data-row]').length > 10";
    lists.push(await timed('click', isListed, () => showAll.click()));
  }
  const clicks: number[] = [];
  // No name follows itself, so the mark has to move with each click.
  for (const name of ['Page 3', 'Page 5', 'Page 2', 'Page 7', 'Page 4']) {
    const isMarked = `document.querySelector('.sidebar [aria-current=page]')?.title === '${name}'`;
    // A page can be linked more than once in the sidebar; the last link is taken.
    const link = sidebar.getByRole('link', { name, exact: true }).last();
    clicks.push(await timed('click', isMarked, () => link.click()));
    await page.waitForTimeout(500);
  }

  const drags: number[] = [];
  for (const name of ['Page 3', 'Page 5', 'Page 7']) {
    // The grip's place is read anew for each page, as the sidebar may have scrolled or changed.
    const grip = await sidebar.getByRole('button', { name: `Move ${name}`, exact: true }).boundingBox();
    if (!grip) throw new Error('The page has no grip.');
    await page.mouse.move(grip.x + 5, grip.y + 5);
    await page.mouse.down();
    const isHanging = "document.querySelector('[data-dnd-overlay] > *') !== null";
    // The button is already down, so this move of 20 pixels is what starts the drag. The time runs
    // until the overlay holds an element.
    drags.push(await timed('pointermove', isHanging, () => page.mouse.move(grip.x + 5, grip.y + 25)));
    // Sent while the button is still down, to call the drag off before letting go.
    await page.keyboard.press('Escape');
    await page.mouse.up();
    await page.waitForTimeout(300);
  }

  const search = page.getByRole('searchbox');
  await search.click();
  const keys: number[] = [];
  const text = 'planning 77';
  // Each key waits for the text up to and including it: the third key is done when the box holds
  // "pla".
  for (const [at, key] of [...text].entries()) {
    const isTyped = `document.activeElement.value === '${text.slice(0, at + 1)}'`;
    keys.push(await timed('keydown', isTyped, () => page.keyboard.press(key)));
  }
  await page.close();
  return [
    figure('page list after signing in', loads, 1000),
    figure('sidebar: all pages of a section', lists, 50),
    figure('sidebar: click on a page', clicks, 50),
    figure('sidebar: start of a drag', drags, 100),
    figure('search: key press', keys, 50),
  ];
}

/**
 * Inserts all pages in one statement, as the user who signs in later. Each has 2,500 characters of
 * content and ten history entries, so rows have some weight. The tags run from "planning 1" to
 * "planning 10000", which gives the typed "planning 77" something to find.
 */
async function fillWorkspace(server: TestServer, user: TestUser): Promise<void> {
  await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
    sql.query(
      `insert into talvo_mindra.blocks (type, position, properties, content)
       select 'page', number,
         jsonb_build_object('title', 'Page ' || number, 'tags', 'planning ' || number,
           'metadata', jsonb_build_object('version_history', (
             select jsonb_agg(jsonb_build_object('id', gen_random_uuid(), 'changed_fields', '["content"]'::jsonb,
               'edited_at', now(), 'edited_by', 'pages@example.com')) from generate_series(1, 10)))),
         repeat('text ', 500)
       from generate_series(1, $1) number`,
      [PAGES],
    ),
  );
}

/** A workspace of 10,000 pages: loading it, and finding one's way in it. */
export async function benchWorkspace(): Promise<Figure[]> {
  // Serves the client from its build folder, so the client has to be built before this runs.
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await launchUnthrottled();
  try {
    const user = await server.signUp('pages@example.com');
    await fillWorkspace(server, user);
    return await benchNavigation(browser, server.address, user.email);
  } finally {
    await browser.close();
    await server.close();
  }
}
