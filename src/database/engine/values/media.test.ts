/*
 * Checks the media helpers with small stored values: how an entry of any form becomes one item,
 * which addresses are dropped, how players and covers are found, and how entries move or go.
 * Nothing is fetched, so types and names come from the stored text alone.
 */
import { describe, expect, it } from 'vitest';
import {
  getCoverAltText,
  getCoverImageUrl,
  getVideoEmbedUrl,
  moveMediaItem,
  normalizeMediaList,
  removeMediaItem,
  withPicturesFirst,
} from './media';

/**
 * A value that is no list counts as a list of one, so a single entry can be passed bare.
 */
const only = (value: unknown) => normalizeMediaList(value)[0];

describe('media values', () => {
  it.each<[string, unknown, object]>([
    ['a video by its ending', { url: 'https://x.org/a/Film.MP4?sig=1' }, { media_type: 'video', name: 'Film.MP4' }],
    ['a picture by its MIME type', { url: 'https://x.org/f.mp4', mime_type: 'image/png' }, { media_type: 'image' }],
    ['a picture that the address itself holds', 'data:image/png;base64,iVBORw', { media_type: 'image' }],
    ['a bare text', 'docs/plan.txt', { media_type: 'unknown', name: 'plan.txt', url: null }],
    ['a signed link', { signedUrl: 'https://x.org/s' }, { url: 'https://x.org/s', download_url: 'https://x.org/s' }],
    ['an outside file', { external: { url: 'https://x.org/a.pdf' } }, { source: 'external', media_type: 'pdf' }],
    ['a broken escape', 'https://x.org/100%.png', { name: '100%.png', media_type: 'image' }],
    ['an empty entry', [null], { name: 'File 1', media_type: 'unknown', id: 'media_file_1' }],
    [
      'a video page',
      'https://www.youtube.com/watch?v=ab/c"d',
      { media_type: 'embed', embed_url: 'https://www.youtube.com/embed/ab%2Fc%22d' },
    ],
  ])('reads %s', (_, stored, item) => {
    // Only the listed fields are compared, so a row names just those that its case is about.
    expect(only(stored)).toMatchObject(item);
  });

  it('lets no stored address through that could run code', () => {
    const script = 'javascript:alert(1)';
    const stored = { name: 'x', url: script, embed_url: script, preview_url: script, download_url: script };
    expect(only(stored)).toMatchObject({ url: null, embed_url: null, preview_url: null, download_url: null });
    // An image data address passes as an ordinary link, but a frame would run the script in an
    // SVG, so `embed_url` has the narrower rule.
    expect(only({ embed_url: 'data:image/svg+xml,<svg/>' })?.embed_url).toBeNull();
  });

  it('finds players, covers and their names', () => {
    expect(getVideoEmbedUrl('https://youtu.be/abc?t=1')).toBe('https://www.youtube.com/embed/abc');
    expect(getVideoEmbedUrl('https://vimeo.com/123')).toBe('https://player.vimeo.com/video/123');
    // Without a path there is no video id, and the result is null instead of a player address that
    // ends in nothing.
    expect(getVideoEmbedUrl('https://vimeo.com/')).toBeNull();
    expect(getCoverImageUrl([{ name: 'none' }, { file: { url: 'https://x.org/c.png' } }])).toBe('https://x.org/c.png');
    const files = [
      { name: 'Plan', url: 'https://x.org/plan.pdf' },
      { name: 'Sea', url: 'https://x.org/sea.png' },
    ];
    // The plan stands first and has a usable link, so it would be the cover without the sorting.
    expect(getCoverImageUrl(withPicturesFirst(files))).toBe('https://x.org/sea.png');
    expect(getCoverAltText([{}, { title: 'Hills' }])).toBe('Hills');
    expect(getCoverAltText(null)).toBe('Cover');
  });

  it('moves and removes one entry', () => {
    const list = normalizeMediaList(['https://x.org/a.png', 'https://x.org/b.png']);
    // Place 2 lies behind the last of two entries, so that move leaves the order as it was.
    expect([moveMediaItem(list, 1, 0), moveMediaItem(list, 0, 2)]).toEqual([list.toReversed(), list]);
    expect(removeMediaItem(list, list[0]?.id ?? '')).toEqual([list[1]]);
  });
});
