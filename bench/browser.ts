import { type Browser, chromium, type Page } from '@playwright/test';
import { findChromium } from '../scripts/prepare.mjs';

declare global {
  interface Window {
    keyTimes: number[];
  }
}

/** A browser that shows each frame at once: the wait for the screen's refresh would blur the differences. */
export function launchUnthrottled(): Promise<Browser> {
  return chromium.launch({
    executablePath: findChromium(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  });
}

/**
 * Notes for each key how long it took from the press to the end of the work on the frame that shows it: what a person
 * waits for, without the wait for the screen's next refresh, which is the same for all.
 */
export function watchKeys(): void {
  window.keyTimes = [];
  window.addEventListener(
    'keydown',
    () => {
      const pressed = performance.now();
      requestAnimationFrame(() => {
        const channel = new MessageChannel();
        channel.port1.onmessage = () => window.keyTimes.push(performance.now() - pressed);
        channel.port2.postMessage(null);
      });
    },
    true,
  );
}

/** Presses the keys one after the other, each when the one before is shown, on a page that runs `watchKeys`. */
export async function pressKeys(page: Page, keys: Iterable<string>): Promise<number[]> {
  await page.evaluate(() => {
    window.keyTimes = [];
  });
  for (const [at, key] of [...keys].entries()) {
    await page.keyboard.press(key);
    await page.waitForFunction((pressed) => window.keyTimes.length > pressed, at, { polling: 5 });
  }
  return page.evaluate(() => window.keyTimes);
}
