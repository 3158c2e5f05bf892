/*
 * Measures typing, moving between cells and scrolling in a table of 10,000 rows, in a real browser
 * on a built page. Keys are timed by helpers that are installed in the page first; scrolling
 * installs its own handler there and collects its figures on `window`. The steps share one page
 * and run in order, so each starts where the one before left the table.
 */
import type { Page } from '@playwright/test';
import { launchUnthrottled, pressKeys, watchKeys } from './browser';
import { type Figure, median } from './measure';
import { servePage } from './pages/serve';

const ROWS = 10_000;
const SENTENCE = 'the quick brown fox jumps over the lazy dog';

interface ScrollFigures {
  frames: number;
  /** Frames in which rows were missing somewhere in the window. */
  blank: number;
  /** The work for each step of the wheel, in milliseconds. */
  times: number[];
}

/** Scrolls as fast as a person can, and checks every frame. */
async function scroll(page: Page, step: number): Promise<ScrollFigures> {
  // This function runs in the browser and can use nothing from the module but types. Setting
  // `onscroll` replaces the handler of the call before, so each call fills fresh figures.
  await page.evaluate(() => {
    const figures: ScrollFigures = { frames: 0, blank: 0, times: [] };
    Object.assign(window, { scrollFigures: figures });
    const main = document.querySelector('main');
    if (main)
      main.onscroll = () => {
        // The clock starts at the scroll event, so the wait for the frame is part of the time.
        const begun = performance.now();
        requestAnimationFrame(() => {
          figures.frames += 1;
          // Probes five heights at 200 pixels from the left; in a window 900 high these are 90,
          // 270, 450, 630 and 855. A spacer at one of them means that rows are not drawn there,
          // and the frame counts once however many probes hit.
          const isBlank = [0.1, 0.3, 0.5, 0.7, 0.95].some((height) =>
            document.elementFromPoint(200, window.innerHeight * height)?.closest('.notion-db-spacer'),
          );
          if (isBlank) figures.blank += 1;
          // A message posted during the frame is handled after it, so the time takes in the layout
          // and painting that follow this callback.
          const channel = new MessageChannel();
          channel.port1.onmessage = () => figures.times.push(performance.now() - begun);
          channel.port2.postMessage(null);
        });
      };
  });
  // The wheel acts on what lies under the pointer, so it has to be over the table.
  await page.mouse.move(400, 400);
  // 40 turns of the wheel, about one per frame at 60 Hz. A step of 120 asks for 4,800 pixels in
  // all.
  for (let turn = 0; turn < 40; turn += 1) {
    await page.mouse.wheel(0, step);
    await page.waitForTimeout(16);
  }
  // Lets the last frames report before the figures are read.
  await page.waitForTimeout(300);
  return page.evaluate(() => (window as unknown as { scrollFigures: ScrollFigures }).scrollFigures);
}

/** Writing and scrolling in a table of 10,000 rows on one page. */
export async function benchTable(): Promise<Figure[]> {
  const pages = await servePage('table');
  const browser = await launchUnthrottled();
  const figures: Figure[] = [];
  const note = (name: string, value: number, budget: number, unit = 'ms') =>
    figures.push({ name: `table: ${name}`, value, unit, budget });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
    await page.goto(`${pages.address}/?rows=${ROWS}`);
    await page.locator('[data-row-id="row-5"]').waitFor({ timeout: 60_000 });
    await page.waitForTimeout(500);
    // Has to run before the first `pressKeys`.
    await page.evaluate(watchKeys);

    await page.locator('[data-row-id="row-5"] [data-property-id="note"]').click();
    // The result is thrown away, so that the first, slower keys do not count.
    await pressKeys(page, 'warm up ');
    note(`key press in a cell of ${ROWS} rows`, median(await pressKeys(page, SENTENCE)), 16);
    // Nine moves down and one to the side, twice over.
    const moves = Array.from({ length: 20 }, (_, index) => (index % 10 < 9 ? 'ArrowDown' : 'Tab'));
    note('moving on to another cell, which saves the one before', median(await pressKeys(page, moves)), 16);
    await page.keyboard.press('Escape');

    // A notch of the wheel, its free spin, and whole pages down and up.
    const scrolls = [
      await scroll(page, 120),
      await scroll(page, 360),
      await scroll(page, 800),
      await scroll(page, -800),
    ];
    const shown = scrolls.map(({ times }) => median(times).toFixed(1));
    console.log(`Scrolled by 120, 360, 800 and back by 800 pixels at a time, in ms a frame: ${shown.join(', ')}`);
    // The budget is 0, so a single blank frame in any of the four runs exceeds it.
    const blank = scrolls.reduce((sum, figures) => sum + figures.blank, 0);
    note('frames with missing rows while scrolling', blank, 0, 'frames');
    return figures;
  } finally {
    await browser.close();
    await pages.close();
  }
}
