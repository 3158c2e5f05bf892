// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { buildAbsolutePageUrl } from '../../../shared/pagePaths';
import { config } from '../../config';
import { deployment } from '../../deployment';
import { installConsoleNoiseFilter } from './consoleNoiseFilter';
import { startErrorReporting } from './errorReporting';
import { ErrorReportScrubber } from './errorReportScrubber';
import { keepFilesFromReplacingTheApp } from './fileDropGuard';
import { migrateStoredModelSettings } from './migrateStoredModelSettings';
import { installStaleAssetReloadGuard } from './staleAssetReload';

// A reload time left by one case would keep the next one from reloading for a minute.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});

describe('the console', () => {
  // JSON cannot hold an object that contains itself, so this reaches the filter's replacement
  // text, which is not noise.
  const circular: Record<string, unknown> = {};
  circular.self = circular;

  // The 42 is too short a text and takes "Saved" with it, while 0 is let through. "Loading"
  // silences a group but not an error.
  it.each<{ name: 'log' | 'debug' | 'warn' | 'error' | 'group'; details: unknown[]; prints: boolean }>([
    { name: 'log', details: ['Saved', 42], prints: false },
    { name: 'log', details: ['Rows', 0], prints: true },
    { name: 'log', details: ['Exported 🎉'], prints: false },
    { name: 'debug', details: [circular], prints: true },
    { name: 'group', details: ['Loading pages'], prints: false },
    { name: 'error', details: ['Loading failed'], prints: true },
    { name: 'error', details: ['No changes detected'], prints: false },
    { name: 'warn', details: ['Skipping state update'], prints: false },
  ])('$name of $details prints: $prints', ({ name, details, prints }) => {
    // The spy must be there before the filter is installed, which prints through whatever methods
    // it finds.
    const output = vi.spyOn(console, name).mockImplementation(() => {});
    installConsoleNoiseFilter();
    console[name](...details);
    // Puts the spy back in place, so that the next case does not wrap this one's filter.
    console.disableFiltering?.();
    expect(output).toHaveBeenCalledTimes(prints ? 1 : 0);
  });
});

it('an error report says where in the code, and nothing about the person', () => {
  const script = `${deployment.webOrigin}/assets/index-a1.js`;
  // The word "secret" sits in the fields that have to go, so that whatever slips through shows in
  // the comparison.
  const report = ErrorReportScrubber({
    type: undefined,
    message: 'secret',
    user: { id: 'ada' },
    request: { url: 'https://app/files/secret', method: 'GET' },
    transaction: '/files/secret',
    exception: {
      values: [
        {
          type: 'TypeError',
          value: 'secret is undefined',
          stacktrace: {
            frames: [
              { filename: `${script}?v=1`, function: 'save', lineno: 3, colno: -1, vars: { secret: 1 } },
              { filename: 'https://elsewhere.example/assets/other.js' },
              { filename: '/home/ada/src/secret.ts' },
            ],
          },
        },
        { type: 'Failed: secret' },
      ],
    },
  });
  // The first frame loses its query and the column -1, which is no position. The second comes from
  // another origin and keeps only its file name. The third is no built file and stays as an empty
  // frame, so the depth of the stack is still right.
  expect(report).toEqual({
    type: undefined,
    request: { method: 'GET' },
    transaction: '/:route',
    breadcrumbs: [],
    exception: {
      values: [
        {
          type: 'TypeError',
          stacktrace: {
            frames: [
              { filename: 'index-a1.js', abs_path: script, function: 'save', lineno: 3 },
              { filename: 'other.js' },
              {},
            ],
          },
        },
        {},
      ],
    },
  });
});

it('traces leave out what a person clicked and opened', async () => {
  const sent: string[] = [];
  vi.stubGlobal('fetch', async (_url: string, { body }: RequestInit) => {
    // A body can be text or bytes; both become text, so that it can be searched.
    sent.push(typeof body === 'string' ? body : new TextDecoder().decode(body as Uint8Array));
    return new Response('{}');
  });
  // Must be set before the start, which returns at once without an address. The rate of 1 samples
  // every trace.
  Object.assign(config, { errorReportingUrl: 'https://key@reports.example/1', errorReportingTraceSampleRate: 1 });
  await startErrorReporting();
  const { close, startSpan } = await import('@sentry/browser');
  const attributes = { 'url.full': '/files/editor/secret', 'browser.web_vital.inp.target': 'a[title="secret"]' };
  // The outer span becomes the transaction and the inner one its child, so the name is tested in
  // both places, and so are the attributes.
  startSpan({ name: '/files/editor/secret', attributes }, () => startSpan({ name: 'secret', attributes }, () => {}));
  await vi
    .waitFor(() => expect(sent.join()).toContain('"transaction":"/:route"'), 5000)
    .finally(async () => {
      // Closing sends what is still pending, so it comes before the real fetch returns.
      await close();
      vi.unstubAllGlobals();
      Object.assign(config, { errorReportingUrl: '', errorReportingTraceSampleRate: 0 });
    });
  expect(sent.join()).not.toContain('secret');
});

describe('files that are gone after a deployment', () => {
  // Takes the place of the careful reload, so most cases here count decisions to reload without
  // waiting for a safe moment.
  const reload = vi.fn();
  let remove = () => {};
  beforeEach(() => reload.mockClear());
  afterEach(() => {
    remove();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  const fail = (message: string) => window.dispatchEvent(new ErrorEvent('error', { message }));
  // Each page load is a window of its own.
  const openPage = () => {
    remove();
    // The guard remembers each window that it is reloading, and a new proxy is one it has not
    // seen. Methods are bound to the real window, because they would refuse to run on the proxy.
    const page = new Proxy(window, { get: (target, key) => Reflect.get(target, key).bind?.(target) });
    remove = installStaleAssetReloadGuard(page, reload);
  };

  it('reload the page at most once a minute', () => {
    // Only the clock is faked; it moves when the test sets it.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
    openPage();
    fail('Some other failure');
    expect(reload).toHaveBeenCalledTimes(0);
    fail('Failed to fetch dynamically imported module: /assets/shell-1.js');
    openPage();
    // Ten seconds after the first reload the new page may not reload yet. With the 51 seconds
    // added below it is 61, just past the pause of 60.
    vi.setSystemTime(Date.now() + 10_000);
    fail('ChunkLoadError');
    expect(reload).toHaveBeenCalledTimes(1);
    vi.setSystemTime(Date.now() + 51_000);
    fail('ChunkLoadError');
    expect(reload).toHaveBeenCalledTimes(2);
  });

  it('leave the page alone while there is no network', () => {
    openPage();
    // Without a network every download fails, which says nothing about whether the file still
    // exists.
    const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    fail('Failed to fetch dynamically imported module: /assets/shell-1.js');
    expect(reload).not.toHaveBeenCalled();
    network.mockRestore();
  });

  // A 404 means that the file is gone. A 502 only means that the server is not answering properly,
  // and a reload would not help.
  it.each([
    [404, 1],
    [502, 0],
  ])('are noticed from the element that asked for them (%i)', async (status, reloads) => {
    vi.useFakeTimers();
    vi.stubGlobal('fetch', async () => ({ status, ok: false }));
    openPage();
    const style = document.createElement('link');
    style.href = '/assets/index-1.css';
    document.head.append(style);
    // This event does not bubble. The guard hears it because it listens on the window in the
    // capture phase, which needs the element to be in the document.
    style.dispatchEvent(new Event('error'));
    await vi.runAllTimersAsync();
    style.remove();
    expect(reload).toHaveBeenCalledTimes(reloads);
  });

  it('wait with the reload until the server is back, everything is saved and nobody writes', async () => {
    vi.useFakeTimers();
    let status = 502;
    vi.stubGlobal('fetch', async () => ({ status }));
    const reloadWindow = vi.spyOn(window.location, 'reload').mockImplementation(() => {});
    // Without arguments the guard uses the real window and the careful reload, which is what this
    // case is about.
    remove = installStaleAssetReloadGuard();
    // Ten seconds leave room for another attempt. The count is the total so far.
    const reloadsAfterAWhile = () => vi.advanceTimersByTimeAsync(10_000).then(() => reloadWindow.mock.calls.length);
    // One failure is enough: the reload is claimed here and then keeps trying until nothing stands
    // in its way.
    fail('ChunkLoadError');
    expect(await reloadsAfterAWhile()).toBe(0);
    const objectToLeaving = (event: Event) => event.preventDefault();
    window.addEventListener('beforeunload', objectToLeaving);
    // The server is back, but the listener's objection now counts as unsaved work.
    status = 200;
    expect(await reloadsAfterAWhile()).toBe(0);
    const field = document.body.appendChild(document.createElement('textarea'));
    field.focus();
    window.removeEventListener('beforeunload', objectToLeaving);
    expect(await reloadsAfterAWhile()).toBe(0);
    // In a hidden window the focus in a text no longer holds up the reload, but a dialog still
    // does.
    const visibility = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
    field.setAttribute('role', 'dialog');
    expect(await reloadsAfterAWhile()).toBe(0);
    field.removeAttribute('role');
    expect(await reloadsAfterAWhile()).toBe(1);
    visibility.mockRestore();
    field.remove();
  });
});

it('keeps the browser from opening a dropped file, and leaves dropped text alone', () => {
  keepFilesFromReplacingTheApp();
  const isRefused = (type: string) => {
    const event = new Event('drop', { bubbles: true, cancelable: true });
    // dispatchEvent returns false once a listener has called preventDefault, which works only on a
    // cancelable event.
    return !document.body.dispatchEvent(Object.assign(event, { dataTransfer: { types: [type] } }));
  };
  expect([isRefused('Files'), isRefused('text/plain')]).toEqual([true, false]);
});

it('model choices of older versions are renamed, everything else is left alone', () => {
  // The broken list further down is logged as an error.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  localStorage.setItem('selectedLLM', 'OpenAI_Codex');
  // Names the old provider, but is a plain id and no JSON, so it must survive as it is.
  localStorage.setItem('defaultModel', 'google/some-model');
  localStorage.setItem('favoriteModels', JSON.stringify([{ provider: 'google', id: 1 }, { provider: 'groq' }]));
  migrateStoredModelSettings();
  // The favorites are compared as text, so the order of keys counts: provider keeps its place and
  // providerName is added at the end.
  expect({ ...localStorage }).toMatchObject({
    selectedLLM: 'openai-codex',
    defaultModel: 'google/some-model',
    favoriteModels: JSON.stringify([{ provider: 'gemini', id: 1, providerName: 'Gemini' }, { provider: 'groq' }]),
  });
  localStorage.setItem('favoriteModels', '{broken');
  migrateStoredModelSettings();
  expect(localStorage.getItem('favoriteModels')).toBe('{broken');
});

it('lets copied links to pages begin with the address of the deployment', () => {
  expect(buildAbsolutePageUrl('', 'p1')).toBe(`${deployment.webOrigin}/files/editor/p1`);
});
