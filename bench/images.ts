/*
 * Compares typing in a page with 200 stored images to typing in the same page without them, and
 * checks how many images are requested and how far the content moves as they arrive. Both pages
 * are written straight to the database. The plain page is measured first, before the image
 * requests are intercepted. For the other page, those requests wait until its blocks stand and the
 * shift observer runs.
 */
import type { Page } from '@playwright/test';
import { startTestServer, TEST_PASSWORD } from '../server/testing';
import type { EditorBlock } from '../src/shared/records';
import { launchUnthrottled, pressKeys, watchKeys } from './browser';
import { type Figure, median } from './measure';

const IMAGES = 200;
const SENTENCE = 'the quick brown fox jumps over the lazy dog ';
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="300"><circle r="400"/></svg>';

declare global {
  interface Window {
    shifted: number;
  }
}

/** Adds up the browser's scores for content that moved by itself. */
function watchShifts(): void {
  window.shifted = 0;
  new PerformanceObserver((list) => {
    // The general entry type does not declare a value, so the test for it also satisfies the
    // compiler.
    for (const entry of list.getEntries()) if ('value' in entry) window.shifted += Number(entry.value);
  }).observe({ type: 'layout-shift' });
}

async function typingTime(page: Page): Promise<number> {
  await page.getByText('Line 0').click();
  await page.keyboard.type('warm up ', { delay: 50 });
  // Installed after the warm-up keys, so only the sentence is timed.
  await page.evaluate(watchKeys);
  return median(await pressKeys(page, SENTENCE));
}

/** A page of many stored images, beside the same page without them. */
export async function benchImages(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await launchUnthrottled();
  try {
    const user = await server.signUp('viewer@example.com');
    const headers = { Authorization: `Bearer ${user.accessToken}`, 'Content-Type': 'image/svg+xml' };
    const blocks: EditorBlock[] = [];
    // Each round adds a line of text and an image, 400 blocks in all. The stored ratio of 3
    // matches the picture's 900 by 300.
    for (let at = 0; at < IMAGES; at += 1) {
      const path = `${user.id}/images/${at}.svg`;
      await fetch(`${server.address}/storage/v1/object/talvo-mindra-media/${path}`, {
        method: 'POST',
        headers,
        body: PICTURE,
      });
      const url = `${server.address}/api/platform/storage/media/view?path=${path}`;
      blocks.push({ id: `text-${at}`, type: 'paragraph', children: [{ text: `Line ${at}` }] });
      blocks.push({ id: `image-${at}`, type: 'image', url, properties: { aspectRatio: 3 } });
    }
    // The rows come back as the values were listed: the album first, then the text page, which has
    // the same blocks with the images filtered out.
    const [pictured, plain] = await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
      sql.query<{ id: string }>(
        `insert into talvo_mindra.blocks (type, properties, content)
         values ('page', '{"title": "Album"}', $1), ('page', '{"title": "Text"}', $2) returning id`,
        [JSON.stringify(blocks), JSON.stringify(blocks.filter(({ type }) => type !== 'image'))],
      ),
    );

    const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1280, height: 900 } });
    await page.goto('/login');
    await page.getByLabel('Email').fill(user.email);
    await page.getByLabel('Password').fill(TEST_PASSWORD);
    await page.keyboard.press('Enter');
    await page.waitForURL('**/dashboard');
    await page.goto(`/files/editor/${plain?.id}`);
    const withoutImages = await typingTime(page);

    // The images are held back until the page stands, so that only their arrival is measured.
    let release = () => {};
    // The promise hands its resolve function out, so the test can open the gate later. The empty
    // function before it only gives the variable a value until then.
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    const requests: string[] = [];
    await page.route('**/storage/v1/object/sign/**', async (route) => {
      // The method is noted before the wait, so requests that are still held back count too.
      requests.push(route.request().method());
      await released;
      await route.continue();
    });
    await page.goto(`/files/editor/${pictured?.id}`);
    // Attached is enough here, since the last image lies far below the visible part of the page.
    await page.locator(`#block-image-${IMAGES - 1}`).waitFor({ state: 'attached' });
    // The observer has to run before the gate opens, or the first shifts would be missed.
    await page.evaluate(watchShifts);
    release();
    await page.locator('#block-image-2 [data-state="loaded"]').waitFor();
    // Other images may still be arriving when this one has loaded; the extra second lets their
    // shifts be added.
    await page.waitForTimeout(1000);
    const shifted = await page.evaluate(() => window.shifted);
    // Signing is sent as POST and the picture itself is fetched with GET, so the method tells the
    // two apart. The counting happens after the typing below, so requests sent during it are
    // included.
    const count = (method: string) => requests.filter((sent) => sent === method).length;
    const withImages = await typingTime(page);

    const name = (what: string) => `page of ${IMAGES} images: ${what}`;
    return [
      { name: name('signed on opening'), value: count('POST'), unit: 'images', budget: 12 },
      { name: name('loaded on opening'), value: count('GET'), unit: 'images', budget: 12 },
      { name: name('layout shift while they arrive'), value: shifted * 1000, unit: 'thousandths', budget: 1 },
      {
        name: name('key press, beyond the page without them'),
        value: withImages - withoutImages,
        unit: 'ms',
        budget: 4,
      },
    ];
  } finally {
    await browser.close();
    await server.close();
  }
}
