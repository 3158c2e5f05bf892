// @vitest-environment happy-dom
import { describe, expect, it } from 'vitest';
import { getImageFileExtension, MAX_EDITOR_IMAGE_BYTES, uploadEditorImage } from '../../data/blocks/imageStorage';
import { isTextWithPicture } from '../../platform/clipboard';
import { createBlockOfType } from '../../shared/blocks/blocks';
import { formatFileSize } from '../../shared/fileSize';
import type { EditorBlock } from '../../shared/records';
import { insertBlocks } from '../model/blockLists';
import { getFileBlockName, getFileTypeLabel } from './attachments';
import { embedPlayerOf } from './embeds';
import { holdPlace, keepPlaces } from './imagePlaces';
import * as images from './images';
import { effectiveDuration } from './playbackTime';

const block = (fields: Partial<EditorBlock>): EditorBlock => ({ id: 'a', type: 'image', ...fields });
/**
 * The format asked for is ignored, so one stub serves both as a list of addresses and as markup.
 */
const transfer = (data: string) => ({ getData: () => data });

describe('images', () => {
  // 12.4 is rounded to 12 and then raised to 160. The room is rounded too, so 700.4 allows 700.
  it.each([
    [5000, undefined, 1200],
    [undefined, undefined, 640],
    [12.4, undefined, 160],
    [900, 700.4, 700],
    [900, 100, 160],
  ])('shows a width of %s within %s as %s', (width, room, shown) => {
    expect(images.clampImageWidth(width, room)).toBe(shown);
  });

  // "IMG 1" is dropped as a caption and comes back through the source name, "cat.HEIC" through the
  // text itself. "cat.png" has no recorded type and stays a caption.
  it.each([
    ['A cat', {}, 'A cat', 'A cat'],
    ['IMG 1', { source: 'android_share', sourceName: 'IMG 1' }, '', 'IMG 1'],
    ['cat.HEIC', { mimeType: 'image/heic', caption: 'cat.HEIC' }, '', 'cat.HEIC'],
    ['cat.png', {}, 'cat.png', 'cat.png'],
    ['', {}, '', 'Image'],
  ])('reads the text "%s" with %j as caption and alternative text', (text, properties, caption, alt) => {
    const image = block({ children: [{ text }], properties });
    expect([images.getImageCaption(image), images.getImageAltText(image)]).toEqual([caption, alt]);
  });

  // In the last row the text after the final dot contains a slash, and the expected png keeps such
  // text out of the stored name.
  it.each([
    ['image/JPEG', 'a.jpeg', 'jpg'],
    ['image/tiff', 'scan.TIFF', 'tiff'],
    ['image/tiff', 'a./../b', 'png'],
  ])('stores %s named %s as %s', (type, name, extension) => {
    expect(getImageFileExtension({ type, name })).toBe(extension);
  });

  it('refuses other files and oversized images before any request', async () => {
    await expect(uploadEditorImage(new File(['x'], 'a.pdf'))).rejects.toThrow('"a.pdf" is not a supported image');
    // One byte past the limit is enough to be refused.
    const large = new File([new Uint8Array(MAX_EDITOR_IMAGE_BYTES + 1)], 'a.png', { type: 'image/png' });
    await expect(uploadEditorImage(large)).rejects.toThrow('exceeds the 10 MB image limit');
  });

  it('takes only web addresses from a drop, also with a malformed escape', () => {
    expect(images.getDroppedWebUrl(transfer('ftp://a/b.png\njavascript:alert(1)'))).toBeNull();
    // The note is skipped and the space before the address trimmed. "%.p" is no valid escape, so
    // the name must survive undecoded.
    const address = images.getDroppedWebUrl(transfer('# note\r\n https://example.com/100%.png'));
    expect(images.createImageBlockFromUrl(address ?? '').properties?.sourceName).toBe('100%.png');
  });

  // The rules in a style element do not count as text, so the second row remains a picture.
  it.each([
    ['<table><tr><td>12</td></tr></table>', true],
    ['<style>p{}</style><img src="a.png">', false],
    ['', false],
  ])('pastes %s as text: %s', (markup, isText) => {
    expect(isTextWithPicture(transfer(markup))).toBe(isText);
  });
});

it('names and measures attachments', () => {
  const url = '/api/platform/storage/media/view?path=u%2F123e4567-e89b-42d3-a456-426614174000-report.pdf';
  expect(getFileBlockName(block({ url }))).toBe('report.pdf');
  expect(getFileTypeLabel(block({ mimeType: 'image/svg+xml' }), 'Attached file')).toBe('SVG');
  // 10,800 bytes are about 10.5 KB and shown as 11. GB is the largest unit, so 2 TB reads as 2048
  // GB, and a negative size gives an empty text.
  expect([1536, 10_800, 2 * 1024 ** 4, -1].map(formatFileSize)).toEqual(['1.5 KB', '11 KB', '2048 GB', '']);
});

// A channel page is no single video, so it keeps its address and the plain title.
it.each([
  ['https://www.youtube.com/watch?v=abcdefghijk&t=3', 'YouTube', 'https://www.youtube.com/embed/abcdefghijk'],
  ['https://youtu.be/abcdefghijk', 'YouTube', 'https://www.youtube.com/embed/abcdefghijk'],
  ['https://www.youtube.com/@channel', 'Embed', 'https://www.youtube.com/@channel'],
  ['https://docs.google.com/document/d/1/edit', 'Google Doc', 'https://docs.google.com/document/d/1/preview'],
  ['https://www.loom.com/share/1', 'Loom', 'https://www.loom.com/embed/1'],
])('embeds %s', (typed, title, address) => {
  expect(embedPlayerOf(typed)).toMatchObject({ title, address });
});

// Infinity and NaN are filtered out before the maximum is taken. In the third row playback at 12 s
// has passed both lengths, so the time itself counts; in the last no length is left and 0 remains.
it.each([
  [3, 60, 10, 60],
  [3, Number.POSITIVE_INFINITY, 10, 10],
  [12, 5, 10, 12],
  [0, 2, 10, 10],
  [0, Number.NaN, undefined, 0],
])('at %s s, with %s reported and %s stored, a recording lasts %s', (time, reported, stored, duration) => {
  expect(effectiveDuration(time, reported, stored)).toBe(duration);
});

// In the second row, image 2 goes below the line first. Image 0 then goes below the line too,
// above 2, and the place of 1 moves to below 0, which gives 0, 1, 2. For "above" it is the earlier
// places that move: 0 is tied to 1 as soon as 1 arrives.
it.each([
  { placement: 'below', arrival: [0, 1, 2] },
  { placement: 'below', arrival: [2, 0, 1] },
  { placement: 'above', arrival: [1, 2, 0] },
] as const)(
  'images asked for $placement a line keep their order when they arrive as $arrival',
  ({ placement, arrival }) => {
    let blocks = [createBlockOfType('paragraph')];
    const targetId = blocks[0]?.id ?? null;
    // All three places are held before any image arrives, since a release can only redirect places
    // that already exist.
    const releases = [1, 2, 3].map((ratio) => holdPlace({ targetId, placement }, [ratio]));
    for (const at of arrival) {
      const image = { ...createBlockOfType('image'), name: String(at) };
      const place = releases[at]?.([image]);
      blocks = insertBlocks(blocks, [image], place?.targetId, place?.placement);
    }
    // The names mark the order in which the images were asked for. The paragraph has none and
    // drops out.
    expect(blocks.flatMap(({ name }) => name ?? [])).toEqual(['0', '1', '2']);
  },
);

// The image waits below "c". With "abc" gone nothing is left above, and "d" is a callout that is
// passed over, so it goes above "e". With only "b" gone, "c" still stands and the place is
// unchanged.
it.each([
  { case: 'below the one above it', gone: 'c', place: { targetId: 'b', placement: 'below' } },
  {
    case: 'below the one above them, when several are removed',
    gone: 'bc',
    place: { targetId: 'a', placement: 'below' },
  },
  { case: 'above the one below it, at the top', gone: 'abc', place: { targetId: 'e', placement: 'above' } },
  { case: 'nowhere else, when it is still there', gone: 'b', place: { targetId: 'c', placement: 'below' } },
])('an image whose line is removed before it arrives goes $case', ({ gone, place }) => {
  const line = (id: string) => block({ id, type: id === 'd' ? 'callout' : 'paragraph' });
  const before = [...'abcde'].map(line);
  const release = holdPlace({ targetId: 'c', placement: 'below' }, [1]);
  keepPlaces(
    before,
    before.filter(({ id }) => !gone.includes(id)),
  );
  // Releasing with no images just reads the place and clears it from the shared store. The result
  // also carries the held images, hence the partial match.
  expect(release([])).toMatchObject(place);
});
