// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { classifyAppLink } from './appLinks';
import { configurePageLookup, openLink } from './openLink';

// Each row names only the fields that matter to it, since `toMatchObject` ignores the rest.
// `/filesystem` guards against matching `/files` as a bare prefix, and the rows with `//` and `/\`
// against taking another host for a path of the app.
describe('whose link it is', () => {
  it.each([
    ['talvomindra://files/editor/abc', { isTalvoMindra: true, pageId: 'abc', webPath: '/files/editor/abc' }],
    ['TalvoMindra:////evil.example/x', { isTalvoMindra: true, isUserAppRoute: false, webPath: '/evil.example/x' }],
    ['/settings/profile?tab=1', { isTalvoMindra: true, isUserAppRoute: true, pageId: null }],
    ['/filesystem', { isTalvoMindra: true, isUserAppRoute: false, pageId: null }],
    ['#part', { isTalvoMindra: true, isUserAppRoute: false, webPath: '#part' }],
    ['//evil.example/files/editor/abc', { isTalvoMindra: false, pageId: null }],
    ['/\\evil.example/files/editor/abc', { isTalvoMindra: false, pageId: null }],
    ['https://other.example/files/editor/abc', { isTalvoMindra: false, pageId: null }],
    ['javascript:alert(1)', { isTalvoMindra: false }],
    ['', { isTalvoMindra: false, absoluteUrl: null }],
  ])('%s', (link, expected) => {
    expect(classifyAppLink(link)).toMatchObject(expected);
  });
});

it.each([
  ['http://localhost:3000', 'http://localhost:3000', true],
  ['http://localhost:3000', 'http://127.0.0.1:3000', true],
  ['http://localhost:3000', 'http://localhost:8000', false],
  ['http://localhost:3000', 'http://localhost', false],
  ['http://localhost', 'http://127.0.0.1', true],
  // A link that was copied on the machine of the server, read on a phone in the same network.
  ['http://192.168.1.5:3000', 'http://localhost:3000', true],
  ['http://192.168.1.5:3000', 'http://192.168.1.5:8080', false],
  ['https://app.notes.example', 'http://www.notes.example', true],
  ['https://app.notes.example', 'https://app.notes.example:8443', false],
  ['https://app.notes.example', 'https://localhost', false],
  ['http://tauri.localhost', 'http://localhost', false],
])('at %s, a link to %s is the own one: %s', async (site, address, isOwn) => {
  // The site has to be stubbed before the import below, and the reset makes that import evaluate
  // the module again; otherwise each row would get the copy loaded for an earlier site.
  vi.resetModules();
  vi.stubEnv('VITE_SITE_URL', site);
  // A `URL` can stand in for the location because it has the same fields, such as `origin`, `host`
  // and `href`.
  vi.stubGlobal('location', new URL(site));
  // Registered before the assertion, so the stubs go even when a row fails.
  onTestFinished(() => void [vi.unstubAllEnvs(), vi.unstubAllGlobals()]);
  const { classifyAppLink } = await import('./appLinks');
  expect(classifyAppLink(`${address}/admin`).isTalvoMindra).toBe(isOwn);
});

describe('opening a link', () => {
  const open = vi.fn();
  beforeEach(() => {
    // Calls left over from one row would break the next one that expects none.
    open.mockReset();
    vi.stubGlobal('open', open);
    window.history.replaceState(null, '', '/dashboard');
    // Only `mine` can be found, so `theirs` plays the page that the server does not give out.
    configurePageLookup(async (id) => (id === 'mine' ? { id } : null));
  });

  // The last two columns are the path afterwards and the address handed to `window.open`, null
  // when it must not be called. The unreadable page leaves the app on `/dashboard` and opens
  // outside; its origin depends on the environment, so only the path is matched.
  it.each([
    ['a page of the workspace', '/files/editor/mine', '/files/editor/mine', null],
    ['an older link to a page', '/pages/mine', '/files/editor/mine', null],
    [
      'a page that cannot be read',
      '/files/editor/theirs',
      '/dashboard',
      expect.stringContaining('/files/editor/theirs'),
    ],
    ['a screen of the app', '/trash', '/trash', null],
    ['another site', 'www.a.example', '/dashboard', 'https://www.a.example'],
    ['a script', 'javascript:alert(1)', '/dashboard', null],
    ['a file share', 'smb://server/share', '/dashboard', null],
  ])('%s', async (_name, link, path, opened) => {
    // The page lookup is asynchronous, so the path is settled only after this wait.
    await openLink(link);
    expect(window.location.pathname).toBe(path);
    if (opened) expect(open).toHaveBeenCalledWith(opened, '_blank', 'noopener,noreferrer');
    else expect(open).not.toHaveBeenCalled();
  });

  it('leads to a place on the page again when the address names it already', async () => {
    const follow = vi.fn();
    window.addEventListener('popstate', follow);
    const { length } = window.history;
    for (const _time of ['first', 'second']) await openLink('/files/editor/mine#block-a');
    window.removeEventListener('popstate', follow);
    // Both calls must raise `popstate`, but the history grows by one: the first adds an entry, and
    // the second finds its own address and replaces it.
    expect([follow.mock.calls.length, window.history.length - length]).toEqual([2, 1]);
  });
});
