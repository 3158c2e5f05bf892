// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openReportAiContent } from './supportChat';

// Vitest hoists this above the imports, so supportChat gets these values when it loads.
vi.mock('../config', () => ({
  config: { supportChatBaseUrl: 'https://support.test', supportChatWebsiteToken: 'site' },
  isSupportChatConfigured: () => true,
}));

const notify = vi.fn();
const scripts = () => [...document.querySelectorAll('script')];

beforeEach(() => void vi.useFakeTimers());
// The window outlives a single test. A leftover $chatwoot with a toggle would make the next load
// return at once, without a script.
afterEach(() => {
  vi.useRealTimers();
  notify.mockClear();
  document.head.replaceChildren();
  Object.assign(window, { chatwootSDK: undefined, $chatwoot: undefined });
});

test('callers share one load, and after a failed script the next call brings a fresh one', async () => {
  // Both calls run synchronously as far as the shared promise, so the script can be counted before
  // anything is awaited.
  const failed = [openReportAiContent(notify), openReportAiContent(notify)];
  expect(scripts().map(({ src }) => src)).toEqual(['https://support.test/packs/js/sdk.js']);
  scripts()[0]?.dispatchEvent(new Event('error'));
  expect(await Promise.all(failed)).toEqual([false, false]);
  expect(notify.mock.lastCall?.[0].message).toContain('No report has been sent.');

  const [run, toggle] = [vi.fn(), vi.fn()];
  const opened = openReportAiContent(notify);
  // The SDK must exist before the load event, because the load handler is what calls run.
  window.chatwootSDK = { run };
  scripts()[0]?.dispatchEvent(new Event('load'));
  expect(run).toHaveBeenCalledExactlyOnceWith({ websiteToken: 'site', baseUrl: 'https://support.test' });
  window.$chatwoot = { toggle };
  window.dispatchEvent(new Event('chatwoot:ready'));
  expect(await opened).toBe(true);
  expect(toggle).toHaveBeenCalledWith('open');
  // Success must also clear the 100 ms poll and the ten-second timeout, or they would still be
  // counted here.
  expect(vi.getTimerCount()).toBe(0);
});

test('a widget that never gets ready is given up after ten seconds', async () => {
  const opened = openReportAiContent(notify);
  await vi.advanceTimersByTimeAsync(9999);
  expect(notify).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(await opened).toBe(false);
});
