/*
 * Checks the rules that decide what a page says when its data is incomplete, stored in several
 * places or present in two copies. The tests cover reading text, merging copies, marks, recent
 * pages, descendants and covers. They pass page records from samplePage straight to the functions
 * and compare what comes back, sometimes by identity, where the same object has to be returned.
 * Times are fixed strings, so the order of two copies does not depend on the clock.
 */
import { describe, expect, it } from 'vitest';
import { getPageWidthMode, isPageLocked } from '../../data/pages/pageFlags';
import { samplePage } from '../../data/testing/samplePage';
import {
  applyCoverUpdate,
  buildCoverUploadPath,
  getCoverInfo,
  mergePageCover,
  normalizeHexColor,
} from '../../shared/coverRules';
import type { PageRecord } from '../../shared/records';
import { getLastOpenedAt, getRecentPages, isPageFavorite, markPageOpenedLocally } from './pageMarks';
import {
  collectDescendantIds,
  isPageContentMeaningful,
  mergePageVersions,
  parsePageContent,
  pickNewerPageVersion,
} from './pageRules';

const text = (words: string) => JSON.stringify([{ id: 'b', type: 'paragraph', children: [{ text: words }] }]);
/**
 * The fields are spread last, so a case can replace the empty children.
 */
const block = (fields: object) => samplePage('p', { content: JSON.stringify([{ id: 'b', children: [], ...fields }]) });

describe('page text', () => {
  it.each([
    ['an empty list', '[]', []],
    ['blank text', '  ', []],
    ['a number', 5, []],
    ['a word', 'hello', [expect.objectContaining({ type: 'paragraph', children: [{ text: 'hello' }] })]],
    ['a JSON record', '{"a":1}', [expect.objectContaining({ children: [{ text: '{"a":1}' }] })]],
  ])('reads %s', (_name, content, blocks) => {
    expect(parsePageContent(content)).toEqual(blocks);
  });

  // A block counts by what it holds, not by being there: a picture needs an address, and a toggle
  // around an empty paragraph is still empty.
  it.each<[string, PageRecord, boolean]>([
    ['words', samplePage('p', { content: text('words') }), true],
    ['blanks', samplePage('p', { content: text('  ') }), false],
    ['a picture', block({ type: 'image', properties: { src: '/a.png' } }), true],
    ['a picture without an address', block({ type: 'image' }), false],
    ['a linked database', block({ type: 'database_embed', properties: { database_id: 'd' } }), true],
    ['blocks in a block', block({ type: 'toggle', children: [{ id: 'c', type: 'paragraph', children: [] }] }), false],
    ['text in the properties', samplePage('p', { properties: { content: text('words') } }), true],
  ])('finds out whether %s is something written', (_name, page, isMeaningful) => {
    expect(isPageContentMeaningful(page)).toBe(isMeaningful);
  });
});

describe('two copies of a page', () => {
  const early = '2026-01-01T10:00:00Z';
  const late = '2026-01-01T11:00:00Z';
  // The two times are an hour apart; the tests below use them to make one copy later than the
  // other.
  const written = samplePage('p', { title: 'Old', content: text('old'), updated_at: early });

  it('keep their text when the other one has none, and take the later text otherwise', () => {
    // This later copy stands for one without text. Merging takes its title but must not let the
    // missing text erase the written one.
    const summary = samplePage('p', { title: 'New', updated_at: late });
    expect(mergePageVersions(written, summary)).toMatchObject({ title: 'New', content: text('old') });
    // Picking returns one copy whole, so here the older one wins because it has the text.
    expect(pickNewerPageVersion(written, summary)).toBe(written);
    expect(mergePageVersions(written, { ...written, content: text('new'), updated_at: late }).content).toBe(
      text('new'),
    );
    // With equal times the text of the first argument stays, so the order of the arguments
    // matters.
    expect(mergePageVersions(written, { ...written, content: text('new') }).content).toBe(text('old'));
  });

  it('keep a cover unless it was removed, and the last time of opening', () => {
    const cover = { type: 'color', value: '#FFF' };
    const dressed = samplePage('p', { metadata: { cover, last_opened_at: late } });
    const plain = samplePage('p', { metadata: { last_opened_at: early } });
    // The plain copy has no cover key, which does not count as a removal. The time comes back
    // through toISOString, so the expected value needs its milliseconds too.
    expect(mergePageVersions(dressed, plain).metadata).toEqual({ cover, last_opened_at: new Date(late).toISOString() });
    // An explicit null means that the cover was removed, and it has to survive the merge instead
    // of bringing the old cover back.
    expect(mergePageVersions(dressed, samplePage('p', { metadata: { cover: null } })).metadata.cover).toBeNull();
    // A color of blanks is no cover, and its key disappears from the metadata.
    expect(mergePageCover(samplePage('p', { metadata: { cover: { type: 'color', value: ' ' } } })).metadata).toEqual(
      {},
    );
  });
});

describe('marks of a page', () => {
  it('are read from every place in which clients kept them', () => {
    expect(isPageFavorite(samplePage('p', { metadata: { is_favorite: true } }))).toBe(true);
    // The value on the page itself is read before the one in its properties, even when it is
    // false.
    expect(isPageLocked({ ...samplePage('p', { properties: { is_locked: true } }), ...{ is_locked: false } })).toBe(
      false,
    );
    const wide = samplePage('p', { properties: { editor_page_width: '' }, metadata: { editor_page_width: 'full' } });
    expect(getPageWidthMode(wide)).toBe('full');
  });

  it('list the pages opened last, without those that are gone', () => {
    const at = (hour: number) => `2026-01-01T${hour}:00:00.000Z`;
    // The trashed page has the latest time, so it would come first if it were not left out. The
    // page without a time is missing from the result as well.
    const pages = [
      samplePage('never'),
      samplePage('first', { metadata: { last_opened_at: at(10) } }),
      samplePage('last', { properties: { metadata: { last_opened_at: at(12) } } }),
      samplePage('gone', { metadata: { last_opened_at: at(13) }, in_trash: true }),
    ];
    expect(getRecentPages(pages).map(({ id }) => id)).toEqual(['last', 'first']);
    const [never, first] = pages;
    if (!never || !first) throw new Error('The sample is incomplete.');
    // Text that is no date gives no time, and the page comes back as the same object.
    expect(markPageOpenedLocally(never, 'soon')).toBe(never);
    expect(getLastOpenedAt(markPageOpenedLocally(first, at(11)))).toBe(Date.parse(at(11)));
    expect(getLastOpenedAt(markPageOpenedLocally(first, '2020-01-01'))).toBe(Date.parse(at(10)));
  });

  it('end when pages contain each other', () => {
    // Following the children of a leads to b and from there back to a, so the search has to
    // remember what it found; a itself ends up in the result.
    const pages = [
      samplePage('a', { parent_id: 'b' }),
      samplePage('b', { parent_id: 'a' }),
      samplePage('c', { parent_id: 'b' }),
    ];
    expect([...collectDescendantIds(pages, 'a')].sort()).toEqual(['a', 'b', 'c']);
  });
});

describe('covers', () => {
  it('come from the first place that has one, with numbers that were stored as text', () => {
    // This page keeps its cover in flat fields. The text "30" becomes a number, and the missing
    // vertical position and zoom get 50 and 100.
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
    // A null in the metadata hides the flat fields instead of falling back to them.
    expect(getCoverInfo({ ...old, metadata: { cover: null } }).value).toBeNull();
  });

  it('keep what a change does not name', () => {
    // The creator is a key that the update does not name, and it has to survive along with the
    // zoom. The flat cover_type goes away, so the cover in the metadata is the one left.
    const cover = { type: 'image', value: '/a.png', zoom: 120, creator: 'Ada' };
    const page = { ...samplePage('p', { metadata: { cover } }), cover_type: 'color' };
    const changed = applyCoverUpdate(page, { value: '/b.png' });
    expect(changed.metadata.cover).toMatchObject({ ...cover, value: '/b.png', position_x: 50 });
    expect(changed).not.toHaveProperty('cover_type');
  });

  // The id is trimmed for the folder, the number becomes the file name, and the ending is put in
  // lower case; an empty name gets png.
  it.each([
    ['Photo.JPG', 'u1/1000.jpg'],
    ['', 'u1/1000.png'],
    ['notes', 'u1/1000.notes'],
  ])('are uploaded to the folder of the person: %s', (name, path) => {
    expect(buildCoverUploadPath({ id: ' u1 ' }, name, 1000)).toBe(path);
  });

  // Three digits are doubled, so #abc becomes #AABBCC. Blanks around a color are allowed, but a
  // missing # or a fourth digit gives null.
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
