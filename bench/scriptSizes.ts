import { chromium, type Page } from '@playwright/test';
import { signInWithForm, signUp } from '../journeys/fixtures';
import { findChromium } from '../scripts/prepare.mjs';
import { startTestServer } from '../server/testing';
import type { Figure } from './measure';

/** What a window loads by itself a moment later counts too. */
const SETTLE_MS = 3000;

/** The scripts that a window has loaded, in kB as the server compressed them. */
async function scriptKilobytes(page: Page): Promise<number> {
  await page.waitForTimeout(SETTLE_MS);
  const entries = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .filter((entry) => entry instanceof PerformanceResourceTiming)
      .filter(({ name }) => /\/assets\/.*\.js$/.test(name))
      .map(({ name, encodedBodySize }) => [name, encodedBodySize] as const),
  );
  // A script that was fetched before its import is named twice.
  const sizes = [...new Map(entries).values()];
  if (sizes.length === 0 || sizes.includes(0)) throw new Error('The browser did not report the size of each script.');
  return sizes.reduce((sum, size) => sum + size, 0) / 1000;
}

/** All script of the sign-in screen, and of a window that was opened on a page and typed in. */
export async function benchScriptSizes(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const person = await signUp(server.address, 'writer');
    const content = [{ id: crypto.randomUUID(), type: 'paragraph', children: [{ text: 'A first line' }] }];
    const { id } = await person.api<{ id: string }>('/v1/pages', { title: 'Notes', content });
    const page = await browser.newPage({ baseURL: server.address });
    await page.addInitScript(() => performance.setResourceTimingBufferSize(5000));
    await page.goto('/login');
    await page.getByLabel('Email').waitFor();
    const signedOut = await scriptKilobytes(page);

    await signInWithForm(page, person);
    await page.goto(`/files/editor/${id}`);
    await page.getByText('A first line').click();
    await page.keyboard.type(' and more');
    return [
      { name: 'script of the signed-out screen, compressed', value: signedOut, unit: 'kB', budget: 180 },
      { name: 'script of the editor, compressed', value: await scriptKilobytes(page), unit: 'kB', budget: 400 },
    ];
  } finally {
    await browser.close();
    await server.close();
  }
}
