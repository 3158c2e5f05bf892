/*
 * Checks the links built for pages and views, and the reading and replacing of the view in a query
 * string.
 */
import { expect, it } from 'vitest';
import {
  buildPagePath,
  buildViewPath,
  buildViewUrl,
  configureSite,
  getViewIdFromSearch,
  setViewInSearch,
} from './pagePaths';

it('builds links to pages and views', () => {
  // Null and empty values are dropped, and URLSearchParams writes the blank in `v 1` as a plus
  // sign.
  expect(buildPagePath('p1', { view: 'v 1', empty: '', none: null })).toBe('/files/editor/p1?view=v+1');
  expect(buildPagePath()).toBe('/files');
  expect(buildViewPath('p1')).toBe('/files/editor/p1');
  expect(buildViewUrl('http://localhost:1', 'p1', 'v1')).toBe('http://localhost:1/files/editor/p1?view=v1');
  // The address is module state: once set, it replaces the origin passed in, so it is cleared
  // again below.
  configureSite(' https://example.org// ');
  expect(buildViewUrl('http://localhost:1', 'p1', 'v1')).toBe('https://example.org/files/editor/p1?view=v1');
  configureSite(null);
});

it('selects a view in a query string', () => {
  // `%20v1` decodes to a leading blank, which is trimmed off.
  expect(getViewIdFromSearch('?a=1&view=%20v1')).toBe('v1');
  expect(getViewIdFromSearch('?view=')).toBeNull();
  expect(setViewInSearch('?a=1&view=v1', 'v2')).toBe('?a=1&view=v2');
  expect(setViewInSearch('?a=1&view=v1')).toBe('?a=1');
  expect(setViewInSearch('?view=v1')).toBe('');
});
