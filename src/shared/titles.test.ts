/*
 * Checks how a title is read from its stored forms, which title wins when an item has several, and
 * how templates are told apart. `extractTitleFromProperty` falls back to "Untitled", while
 * `extractTitle` gives an empty text when there is nothing to show.
 */
import { describe, expect, it } from 'vitest';
import { extractTitle, extractTitleFromProperty, isTemplatePage } from './titles';

describe('titles', () => {
  it.each([
    [
      'runs joined, trimmed only at both ends',
      [{ plain_text: '  Big ' }, { text: { content: 'plans ' } }],
      'Big plans',
    ],
    ['an empty run list', [], 'Untitled'],
    ['plain text', ' Groceries ', 'Groceries'],
    ['a run whose text is a string', { text: 'Notes' }, 'Notes'],
    ['a row title saved by the editor', { type: 'title', title: [{ text: { content: 'Ro' } }, { text: 'w' }] }, 'Row'],
    ['a missing value', undefined, 'Untitled'],
  ])('reads %s', (_name, value, title) => {
    expect(extractTitleFromProperty(value)).toBe(title);
  });

  // Real titles beat placeholders wherever they stand: "Untitled" in the property gives way to
  // "Top". With an empty top-level title, "New Page" is still better than nothing.
  it.each([
    ['the property over the top-level title', { title: 'Top', properties: { title: 'Own' } }, 'Own'],
    ['the top-level title over a placeholder', { title: ' Top ', properties: { title: 'Untitled' } }, 'Top'],
    ['a placeholder when there is nothing better', { title: '', properties: { title: 'New Page' } }, 'New Page'],
    ['the Name of an imported row', { properties: { Name: [{ text: { content: 'Milk' } }] } }, 'Milk'],
    ['a title saved by the editor', { properties: { title: { type: 'title', title: [{ text: 'Row' }] } } }, 'Row'],
    ['nothing for an empty item', {}, ''],
    ['nothing for a missing item', null, ''],
  ])('shows %s', (_name, item, title) => {
    expect(extractTitle(item)).toBe(title);
  });

  it('knows a template by its stored mark, as a flag or as text', () => {
    expect(isTemplatePage({ properties: { metadata: { is_template: 'true' } } })).toBe(true);
    // The text "false" is truthy in JavaScript, so a mere truth test of the mark would fail here.
    expect(isTemplatePage({ properties: { metadata: { is_template: 'false' } } })).toBe(false);
  });
});
