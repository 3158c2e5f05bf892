/*
 * Pins the rules by which a cover is found, merged, changed, named for upload and colored. Pages
 * come from samplePage, and the cases spread flat fields such as cover_type over them to imitate
 * other places of storage. The functions return new values, so cases can build on one page without
 * order mattering.
 */
import { describe, expect, it } from 'vitest';
import { samplePage } from '../data/testing/samplePage';
import { applyCoverUpdate, buildCoverUploadPath, getCoverInfo, mergePageCover, normalizeHexColor } from './coverRules';

describe('covers', () => {
  it('come from the first place that has one, with numbers that were stored as text', () => {
    const old = { ...samplePage('p'), cover_type: 'image', cover_value: '/a.png', cover_position_x: '30' };
    expect(getCoverInfo(old)).toEqual({
      type: 'image',
      value: '/a.png',
      position_x: 30,
      position_y: 50,
      zoom: 100,
      saved_at: null,
    });
    expect(getCoverInfo({ ...old, metadata: { cover: { type: 'color', value: '#FFF' } } }).value).toBe('#FFF');
    // A null in the metadata means removed, so the lookup stops there and the flat '/a.png' does
    // not come back.
    expect(getCoverInfo({ ...old, metadata: { cover: null } }).value).toBeNull();
  });

  it('that show nothing are dropped', () => {
    const blank = samplePage('p', { metadata: { cover: { type: 'color', value: ' ' } } });
    expect(mergePageCover(blank).metadata).toEqual({});
  });

  it('keep what a change does not name', () => {
    const cover = { type: 'image', value: '/a.png', zoom: 120, creator: 'Ada' };
    // The flat type loses to the metadata cover, and the update then deletes it.
    const page = { ...samplePage('p', { metadata: { cover } }), cover_type: 'color' };
    const changed = applyCoverUpdate(page, { value: '/b.png' });
    expect(changed.metadata.cover).toMatchObject({ ...cover, value: '/b.png', position_x: 50 });
    expect(changed).not.toHaveProperty('cover_type');
  });

  // Without a dot, lastIndexOf gives -1 and the slice starts at 0, so 'notes' becomes its own
  // extension.
  it.each([
    ['Photo.JPG', 'u1/1000.jpg'],
    ['', 'u1/1000.png'],
    ['notes', 'u1/1000.notes'],
  ])('are uploaded to the folder of the person: %s', (name, path) => {
    expect(buildCoverUploadPath({ id: ' u1 ' }, name, 1000)).toBe(path);
  });

  it.each([
    ['#abc', '#AABBCC'],
    [' #a1b2c3 ', '#A1B2C3'],
    ['abc', null],
    ['#abcd', null],
    [7, null],
  ])('have the color %s', (value, color) => {
    expect(normalizeHexColor(value)).toBe(color);
  });
});
