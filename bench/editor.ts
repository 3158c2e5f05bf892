/*
 * Measures typing, first display and dragging in a long page of the editor. The same sentence is
 * typed into three kinds of field at two sizes, and the plain editor's median becomes the budget
 * for the real one. A second browser with the usual frame rate then times loading and dragging and
 * counts the blocks that change per key. Page state travels through window fields, which scripts
 * run in the page fill and later calls read back.
 */
import { type Browser, type BrowserContext, chromium, type Page } from '@playwright/test';
import { findChromium } from '../scripts/prepare.mjs';
import { launchUnthrottled, pressKeys, watchKeys } from './browser';
import { type Figure, median } from './measure';
import { serveEditorPage } from './pages/serve';

declare global {
  interface Window {
    /**
     * One entry for each key released: the number of distinct blocks that changed since the
     * release before.
     */
    changedBlocks: number[];
  }
}

const KINDS = ['textarea', 'plain', 'page'] as const;
type Kind = (typeof KINDS)[number];

/** The block that is typed into: the middle one. */
const MIDDLE: Readonly<Record<Kind, (count: number) => string>> = {
  // Blocks count from 1, so 2000 blocks give number 1001, the one that the drag below also uses.
  // The count has to be even, or the selector would hold a fraction.
  page: (count) => `#block-block-${count / 2 + 1} [data-rich-text-display]`,
  plain: (count) => `[data-slate-editor] > :nth-child(${count / 2 + 1})`,
  textarea: () => 'textarea',
};

const SENTENCE = 'the quick brown fox jumps over the lazy dog and comes back ';

/** Records for each key press how many blocks were rendered again. */
function watchBlocks(): void {
  window.changedBlocks = [];
  const blocks = new Set<Element>();
  const list = document.querySelector('.block-editor-container');
  // Text nodes have no closest(), so the search starts at their parent element. A change outside
  // the blocks is entered as the body and adds one to the count, so it does not go unnoticed.
  new MutationObserver((changes) => {
    for (const { target } of changes) {
      const block = (target instanceof Element ? target : target.parentElement)?.closest('[data-block-id]');
      blocks.add(block ?? document.body);
    }
  }).observe(list ?? document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  // The set is emptied at each release, so changes delivered after it are counted with the next
  // key.
  window.addEventListener('keyup', () => {
    window.changedBlocks.push(blocks.size);
    blocks.clear();
  });
}

async function openText(browser: Browser, address: string, kind: Kind, count: number): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
  await page.goto(`${address}/?kind=${kind}&blocks=${count}`);
  const field = page.locator(MIDDLE[kind](count));
  await field.waitFor({ timeout: 60_000 });
  // A pause after the field appears leaves time for remaining start-up work, which would otherwise
  // fall into the typing.
  await page.waitForTimeout(1000);
  await field.scrollIntoViewIfNeeded();
  await field.click();
  if (kind === 'textarea') {
    // A click in a text area puts the caret where the pointer is; this moves it to the middle of
    // the text, to match the middle block of the other kinds.
    await field.evaluate((element: HTMLTextAreaElement) => {
      const middle = element.value.length / 2;
      element.setSelectionRange(middle, middle);
    });
  }
  // The first keys run code that has not run before. They are typed before any watcher is
  // installed, so they are in no result.
  await page.keyboard.type('warm up ', { delay: 50 });
  return page;
}

async function typingTimes(browser: Browser, address: string, kind: Kind, count: number): Promise<number[]> {
  const page = await openText(browser, address, kind, count);
  await page.evaluate(watchKeys);
  const times = await pressKeys(page, SENTENCE);
  await page.close();
  return times;
}

/** From the start of the page's load to the first frame that shows its text. */
async function firstTextTime(context: BrowserContext, address: string): Promise<number> {
  const page = await context.newPage();
  // Installed before the navigation, so the observer is in place before the page's own scripts
  // draw. The time is read from the page's clock, which starts with the navigation.
  await page.addInitScript(() => {
    const drawing = new MutationObserver(() => {
      if (!document.querySelector('[data-rich-text-display]')) return;
      // Only the first appearance counts; without this, later changes would overwrite the time.
      drawing.disconnect();
      requestAnimationFrame(() => {
        const channel = new MessageChannel();
        channel.port1.onmessage = () => Object.assign(window, { firstText: performance.now() });
        channel.port2.postMessage(null);
      });
    });
    // The document itself is observed, because at this early moment its elements may not exist
    // yet.
    drawing.observe(document, { childList: true, subtree: true });
  });
  await page.goto(`${address}/?kind=page&blocks=2000`);
  const time = await page.waitForFunction(() => (window as { firstText?: number }).firstText, undefined, {
    polling: 50,
  });
  const value = Number(await time.jsonValue());
  await page.close();
  return value;
}

/** From the movement that makes a press on the handle a drag to the end of the frame that shows it. */
async function dragStartTime(page: Page): Promise<number> {
  const block = page.locator('#block-block-1001');
  await block.hover();
  const handle = await block.getByRole('button', { name: 'Open block actions' }).boundingBox();
  if (!handle) throw new Error('The block has no handle.');
  const { x, y } = { x: handle.x + 10, y: handle.y + 10 };
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Not awaited here: the promise settles only after the pointer moves, so waiting at this point
  // would hang. The pause below gives the listener time to be installed before the move.
  const started = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        window.addEventListener(
          'pointermove',
          () => {
            const moved = performance.now();
            const look = () => {
              // The ghost may take more than one frame to appear, so the check repeats in each
              // frame until it is there.
              if (!document.querySelector('.block-drag-ghost')) return requestAnimationFrame(look);
              const channel = new MessageChannel();
              channel.port1.onmessage = () => resolve(performance.now() - moved);
              channel.port2.postMessage(null);
            };
            requestAnimationFrame(look);
          },
          { once: true, capture: true },
        );
      }),
  );
  await page.waitForTimeout(100);
  await page.mouse.move(x, y + 40);
  const time = await started;
  // Escape comes before the button is released, so that the drag is given up and does not end in a
  // drop.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  return time;
}

/**
 * Sorts a copy, since the input is read-only. The 59 keys of the sentence give index 53, the 54th
 * smallest time; an empty list gives 0.
 */
const percentile90 = (times: readonly number[]) =>
  [...times].sort((a, b) => a - b)[Math.floor(times.length * 0.9)] ?? 0;

/** Writing in a long page, beside the same text in a plain editor of the same framework and in a bare text area. */
export async function benchEditor(): Promise<Figure[]> {
  const pages = await serveEditorPage();
  let browser = await launchUnthrottled();
  const { address } = pages;
  const figures: Figure[] = [];
  // Budgets are rounded to one decimal because some are themselves measured: a plain median of
  // 6.27 ms becomes 6.3.
  const note = (name: string, value: number, budget: number, unit = 'ms') =>
    figures.push({ name: `editor: ${name}`, value, unit, budget: Math.round(budget * 10) / 10 });
  try {
    for (const count of [2000, 10_000]) {
      const times: Record<Kind, number[]> = { textarea: [], plain: [], page: [] };
      for (const kind of KINDS) times[kind] = await typingTimes(browser, address, kind, count);
      const shown = KINDS.map(
        (kind) => `${kind} ${median(times[kind]).toFixed(1)} (90th percentile ${percentile90(times[kind]).toFixed(1)})`,
      );
      console.log(`Key press to screen, ${count} blocks, in ms: ${shown.join(', ')}`);
      note(`key press in ${count} blocks, against the plain editor`, median(times.page), median(times.plain));
      if (count === 2000) {
        note('key press in 2000 blocks, beyond a text area', median(times.page) - median(times.textarea), 4);
      }
    }

    await browser.close();
    // Stored in the same variable, so that the cleanup at the end closes whichever browser is
    // open.
    browser = await chromium.launch({ executablePath: findChromium() });
    const loads: number[] = [];
    // One context for all loads lets them share a cache; a new context for each would fetch the
    // scripts every time.
    const context = await browser.newContext({ viewport: { width: 1280, height: 900 } });
    for (let load = 0; load < 7; load += 1) loads.push(await firstTextTime(context, address));
    // The first loads also fetch and compile the scripts, which a browser keeps.
    note('first text of 2000 blocks', median(loads.slice(2)), 1000);
    await context.close();

    const page = await openText(browser, address, 'page', 2000);
    note('start of a drag in 2000 blocks', await dragStartTime(page), 100);
    await page.locator('.rich-text-editor').click();
    await page.evaluate(watchKeys);
    await page.evaluate(watchBlocks);
    await pressKeys(page, SENTENCE);
    const changed = await page.evaluate(() => window.changedBlocks);
    // The worst key decides, so a single key that redraws two blocks exceeds the budget of one.
    note('blocks redrawn by a key press', Math.max(...changed), 1, 'blocks');
    return figures;
  } finally {
    await browser.close();
    await pages.close();
  }
}
