/*
 * Checks which paths may be opened after signing in and how one is remembered for a tab. The first
 * group calls the sanitizer alone; the second stores, resolves and takes a path over an in-memory
 * sessionStorage. The order of calls matters there, since taking a path removes it.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import {
  resolvePostAuthRedirect,
  sanitizePostAuthRedirect,
  storePostAuthRedirect,
  takeStoredPostAuthRedirect,
} from './postAuthRedirect';

describe('where to go after signing in', () => {
  // Only the value without a leading slash comes back decoded. "100%" is malformed encoding, so
  // decoding throws and the text is checked as it stands.
  it.each([
    ['/files/editor/abc?view=main#top', '/files/editor/abc?view=main#top'],
    ['%2Fsettings%2Fai', '/settings/ai'],
    ['/signup', '/signup'],
    ['/quick-task?text=Tom%20%26%20Jerry', '/quick-task?text=Tom%20%26%20Jerry'],
    ['/quick-task?text=two%0Alines', '/quick-task?text=two%0Alines'],
    ['/search?q=100%', '/search?q=100%'],
  ])('opens %j', (value, path) => expect(sanitizePostAuthRedirect(value)).toBe(path));

  it.each([
    ['', null, undefined, 7, 'files', 'https://evil.example/', 'javascript:alert(1)'],
    ['//evil.example', '/\\evil.example', '\\\\evil.example', '/\t/evil.example', '/\n\\evil.example', '/x/..//evil'],
    ['%2F%2Fevil.example', '/%2Fevil.example', '/%5Cevil.example', '%2F%5Cevil.example', '/%09/evil.example'],
    ['/login', '/login?returnTo=/login', '/loginhelp', '%2Flogin', '/%6Cogin', '/./login', '/log\tin'],
  ])('refuses %j, %j, %j and their like', (...values) => {
    // Collects the values that were let through, so that a failure names them.
    expect(values.filter((value) => sanitizePostAuthRedirect(value) !== null)).toEqual([]);
  });
});

describe('the destination of a tab', () => {
  beforeEach(() => {
    const stored = new Map<string, string>();
    vi.stubGlobal('window', {
      sessionStorage: {
        getItem: (key: string) => stored.get(key) ?? null,
        setItem: (key: string, value: string) => stored.set(key, value),
        removeItem: (key: string) => stored.delete(key),
      },
    });
    // Vitest runs the function returned here after each test.
    return () => vi.unstubAllGlobals();
  });

  it('survives an unsafe candidate and is taken once', () => {
    storePostAuthRedirect('/trash');
    storePostAuthRedirect('//evil.example');
    expect(resolvePostAuthRedirect('//evil.example')).toBe('/trash');
    expect(resolvePostAuthRedirect('/files')).toBe('/files');
    expect(takeStoredPostAuthRedirect()).toBe('/trash');
    expect(takeStoredPostAuthRedirect()).toBeNull();
    expect(resolvePostAuthRedirect()).toBe('/dashboard');
  });
});
