// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { classifyAppLink } from './appLinks';
import { configurePageLookup, openLink } from './openLink';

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

describe('opening a link', () => {
  const open = vi.fn();
  beforeEach(() => {
    open.mockReset();
    vi.stubGlobal('open', open);
    window.history.replaceState(null, '', '/dashboard');
    configurePageLookup(async (id) => (id === 'mine' ? { id } : null));
  });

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
    expect([follow.mock.calls.length, window.history.length - length]).toEqual([2, 1]);
  });
});
