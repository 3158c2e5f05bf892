/*
 * Checks the picture search against a fake fetch that records its calls, so both the address sent
 * and the result read can be examined without a network. The license labels and the fallbacks of a
 * single result are tested directly.
 */
import { expect, it, vi } from 'vitest';
import {
  getOpenverseLicenseLabel,
  getOpenverseRecommendations,
  normalizeOpenverseImage,
  searchOpenverseImages,
} from './openverse';

const answer = (body: unknown, status = 200) => vi.fn(async (_address: unknown) => Response.json(body, { status }));

it('searches for pictures that may be used and changed, and drops results without one', async () => {
  // The second result has no url and is dropped. The body carries no result_count, so the total
  // falls back to the one picture that is left.
  const fetch = answer({ results: [{ url: ' /a.png ', title: ' ' }, { title: 'No picture' }] });
  const { total, items } = await searchOpenverseImages(' lake ', { fetch, filters: { size: '' } });
  expect([total, items[0]?.imageUrl, items[0]?.title]).toEqual([1, '/a.png', 'Untitled image']);
  const { pathname, search } = new URL(String(fetch.mock.calls[0]?.[0]));
  // The empty size filter must not appear in the address, and the words are sent trimmed.
  expect(pathname + search).toBe('/v1/images/?q=lake&page_size=12&license_type=commercial%2Cmodification');

  await getOpenverseRecommendations({ fetch });
  expect(String(fetch.mock.calls[1]?.[0])).toContain('q=wallpaper');
});

it('asks nothing without words, and says which status refused it', async () => {
  // One fake serves both halves: blank words must return before it is called, and real words must
  // meet its 429.
  const fetch = answer({}, 429);
  expect(await searchOpenverseImages('  ', { fetch })).toEqual({ total: 0, items: [] });
  expect(fetch).not.toHaveBeenCalled();
  await expect(searchOpenverseImages('lake', { fetch })).rejects.toThrow('failed with status 429');
});

it.each([
  ['pdm', undefined, 'Public domain'],
  ['cc0', '1.0', 'CC0'],
  ['by-sa', '4.0', 'CC BY-SA 4.0'],
  [null, '4.0', 'Open license'],
])('names the license %s', (license, version, label) => {
  expect(getOpenverseLicenseLabel(license, version)).toBe(label);
});

it('uses the picture itself where a result has no preview or id', () => {
  expect(normalizeOpenverseImage({ url: '/a.png' })).toMatchObject({ id: '/a.png', thumbnailUrl: '/a.png' });
});
