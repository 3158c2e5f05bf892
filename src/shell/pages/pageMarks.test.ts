/*
 * Checks how marks are read when they sit in different places of a page, and how opening times
 * decide the list of recent pages. The times are fixed strings, so the expected order does not
 * depend on the clock.
 */
import { describe, expect, it } from 'vitest';
import { getPageWidthMode, isPageLocked } from '../../data/pages/pageFlags';
import { samplePage } from '../../data/testing/samplePage';
import { getLastOpenedAt, getRecentPages, isPageFavorite, markPageOpenedLocally } from './pageMarks';

describe('marks of a page', () => {
  it('are read from every place in which clients kept them', () => {
    expect(isPageFavorite(samplePage('p', { metadata: { is_favorite: true } }))).toBe(true);
    // A false on the page itself wins over a true in its properties.
    expect(isPageLocked({ ...samplePage('p', { properties: { is_locked: true } }), ...{ is_locked: false } })).toBe(
      false,
    );
    // An empty width counts as unset, so the one in the metadata is used.
    const wide = samplePage('p', { properties: { editor_page_width: '' }, metadata: { editor_page_width: 'full' } });
    expect(getPageWidthMode(wide)).toBe('full');
  });

  it('list the pages opened last, without templates and those that are gone', () => {
    const at = (hour: number) => `2026-01-01T${hour}:00:00.000Z`;
    // The template (14) and the trashed page (13) have the latest times and would lead the list if
    // they were not filtered out.
    const pages = [
      samplePage('never'),
      samplePage('first', { metadata: { last_opened_at: at(10) } }),
      samplePage('last', { properties: { metadata: { last_opened_at: at(12) } } }),
      samplePage('template', { properties: { metadata: { last_opened_at: at(14), is_template: true } } }),
      samplePage('gone', { metadata: { last_opened_at: at(13) }, in_trash: true }),
    ];
    expect(getRecentPages(pages).map(({ id }) => id)).toEqual(['last', 'first']);
    const [never, first] = pages;
    if (!never || !first) throw new Error('The sample is incomplete.');
    expect(markPageOpenedLocally(never, 'soon')).toBe(never);
    expect(getLastOpenedAt(markPageOpenedLocally(first, at(11)))).toBe(Date.parse(at(11)));
    // An earlier time does not move the mark back: the later of 2020 and hour 10 stays.
    expect(getLastOpenedAt(markPageOpenedLocally(first, '2020-01-01'))).toBe(Date.parse(at(10)));
  });
});
