/*
 * Checks the helpers that turn a page record into what a link shows: which title wins, how much
 * text is taken, which icons count as characters and which pages a search finds. The cases use
 * partial records that pageWith completes.
 */
import { describe, expect, it } from 'vitest';
import type { PageRecord } from '../../shared/records';
import { characterIcon, findLinkablePages, getPageLinkTitle, previewOfPage } from './pageLinks';

const pageWith = (fields: Partial<PageRecord>) =>
  ({ id: 'p', type: 'page', title: '', properties: {}, ...fields }) as PageRecord;
const line = (text: string) => ({ id: text, type: 'paragraph', children: [{ text }] });

describe('what a link shows of a page', () => {
  it.each([
    [{ title: 'Own', properties: { title: ' Set ' } }, 'Set'],
    [{ title: 'Own', properties: { title: [{ plain_text: 'Two ' }, { text: 'runs' }] } }, 'Two runs'],
    [{ title: ' Own ', properties: { title: '  ' } }, 'Own'],
    [{ title: '' }, 'Untitled'],
  ])('takes the title of %o', (fields, title) => {
    expect(getPageLinkTitle(pageWith(fields))).toBe(title);
  });

  it('takes the first text of the page, cut to a hundred characters', () => {
    // The empty first line has to be skipped, the 120 characters cut to 100, and the third line
    // left out.
    const content = JSON.stringify([line(''), line('x'.repeat(120)), line('later')]);
    expect(previewOfPage(pageWith({ content })).contentPreview).toBe('x'.repeat(100));
  });

  it.each([
    ['🌱', '🌱'],
    ['👩‍🌾', '👩‍🌾'],
    ['https://files.example/icon.png', null],
  ])('draws %s as text: %s', (icon, character) => {
    expect(characterIcon(icon)).toBe(character);
  });
});

it('finds pages by any part of their title, in any case', () => {
  // "Prose" would match the search too, but its empty id rules it out. "Plans" has an id and no
  // match.
  const pages = [pageWith({ title: 'Projects' }), pageWith({ title: 'Plans' }), pageWith({ id: '', title: 'Prose' })];
  expect(findLinkablePages(pages, ' PRO').map(getPageLinkTitle)).toEqual(['Projects']);
});
