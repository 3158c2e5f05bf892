import { chromium } from '@playwright/test';
import { findChromium } from '../scripts/prepare.mjs';
import { startTestServer, TEST_PASSWORD } from '../server/testing';
import { type Figure, median } from './measure';

const BLOCKS = 2000;
const LINE = 'Line of a long page that holds more text than anybody will read twice.';

/** From the click on a page in the sidebar to the frame that shows its first text. */
async function timeToFirstText(pageId: string): Promise<number> {
  const link = [...document.querySelectorAll('a')].findLast(({ href }) => href.endsWith(pageId));
  const start = performance.now();
  link?.click();
  while (!document.querySelector('[data-block-id]')?.textContent?.startsWith('Line of a long page')) {
    await new Promise(requestAnimationFrame);
  }
  // The frame that was asked for last is painted once a message sent from it arrives.
  await new Promise<void>((resolve) => {
    requestAnimationFrame(() => {
      const channel = new MessageChannel();
      channel.port1.onmessage = () => resolve();
      channel.port2.postMessage(null);
    });
  });
  return performance.now() - start;
}

/** Opening a long page in the whole application, with the server behind it. */
export async function benchOpenPages(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const user = await server.signUp('reader@example.com');
    const blocks = Array.from({ length: BLOCKS }, (_, at) => ({
      ...{ id: crypto.randomUUID(), type: 'paragraph', children: [{ text: `${LINE} ${at}` }] },
    }));
    const [long] = await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
      sql.query<{ id: string }>(
        `insert into talvo_mindra.blocks (type, position, properties, content)
         values ('page', 1, '{"title": "Long"}', $1), ('page', 2, '{"title": "Short"}', '[]') returning id`,
        [JSON.stringify(blocks)],
      ),
    );
    if (!long) throw new Error('The pages were not created.');

    const page = await browser.newPage({ baseURL: server.address });
    await page.goto('/login');
    await page.getByLabel('Email').fill(user.email);
    await page.getByLabel('Password').fill(TEST_PASSWORD);
    await page.keyboard.press('Enter');
    const times: number[] = [];
    for (let run = 0; run < 5; run += 1) {
      await page.getByRole('link', { name: 'Short' }).last().click();
      await page.getByLabel('Page title').waitFor();
      await page.waitForTimeout(1000);
      times.push(await page.evaluate(timeToFirstText, long.id));
      // Forgets the pages that were shown, so that each run asks the server.
      await page.goto('/dashboard');
    }
    return [{ name: `page of ${BLOCKS} blocks: first text`, value: median(times), unit: 'ms', budget: 1000 }];
  } finally {
    await browser.close();
    await server.close();
  }
}
