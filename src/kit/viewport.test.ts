/*
 * Checks which windows count as a phone's: those up to 768 pixels wide, or with a matching media
 * query.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { isMobileViewport } from './viewport';

afterEach(() => vi.unstubAllGlobals());

it.each([
  [{ innerWidth: 768 }, true],
  [{ innerWidth: 769 }, false],
  [{ innerWidth: 769, matchMedia: () => ({ matches: true }) }, true],
  [undefined, false],
])('counts the window %o as a phone: %s', (window, isPhone) => {
  vi.stubGlobal('window', window);
  expect(isMobileViewport()).toBe(isPhone);
});
