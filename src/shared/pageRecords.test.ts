/*
 * Exercises the path from a stored row to the page the client holds, then the laying of child rows
 * over that page's content. Both halves build their input with `stored`, and the merge tests feed
 * the output of `transformBlockToPage` into `mergePageChildrenIntoContent`.
 */
import { describe, expect, it } from 'vitest';
import { mergePageChildrenIntoContent, transformBlockToPage } from './pageRecords';
import type { BlockRecord } from './records';

/**
 * A complete row with neutral defaults, so a case names just the fields it is about. It has no
 * `content` key unless one is passed, which the content cases rely on.
 */
function stored(fields: Partial<BlockRecord>): BlockRecord {
  return {
    id: 'b1',
    type: 'page',
    parent_id: null,
    database_id: null,
    teamspace_id: null,
    position: null,
    properties: {},
    created_by: 'u1',
    last_edited_by: 'u1',
    created_at: '2026-01-01T00:00:00Z',
    updated_at: '2026-01-01T00:00:00Z',
    archived: false,
    in_trash: false,
    ...fields,
  };
}

describe('transformBlockToPage', () => {
  // Only a row looks at `Name` before `title`, and a name equal to the placeholder counts as none.
  // After both, the first usable property value serves: `p1` yields Milk, while `done` and
  // `option_open_x1` match the pattern for option ids and are passed over.
  it.each([
    ['a row by its Name', 'database_row', { Name: 'Groceries', title: 'Other' }, 'Groceries'],
    ['a page by its title', 'page', { Name: 'Groceries', title: 'Other' }, 'Other'],
    ['a row whose Name is a placeholder', 'database_row', { Name: 'Untitled', title: 'Real' }, 'Real'],
    ['a row by its first value', 'database_row', { p1: [{ text: { content: 'Milk' } }] }, 'Milk'],
    ['a row never by a chosen option', 'database_row', { status: 'done', kind: 'option_open_x1' }, 'Untitled'],
    ['nothing usable', 'page', { title: '', is_favorite: true }, 'Untitled'],
    [
      'page text and settings, never as title',
      'page',
      { content: '[{"id":"x"}]', icon: 'A', audioFilePath: 'a/b' },
      'Untitled',
    ],
  ])('titles %s', (_name, type, properties, title) => {
    expect(transformBlockToPage(stored({ type, properties })).title).toBe(title);
  });

  // An icon found in the nested metadata is copied to the page, its properties and its metadata,
  // so readers of any of the three agree.
  it('finds the icon in the stored metadata and shows it everywhere', () => {
    const page = transformBlockToPage(stored({ icon: null, properties: { metadata: { icon: 'A', is_locked: true } } }));
    expect(page).toMatchObject({ icon: 'A', properties: { icon: 'A' }, metadata: { icon: 'A', is_locked: true } });
  });

  // A null column falls through to `properties.content`. Text is returned as it stands, so `[ ]`
  // keeps its blank, whereas a list is serialized and its type `p` becomes `paragraph`.
  it.each([
    ['no content at all', {}, '[]'],
    ['an empty column', { content: null }, '[]'],
    ['an empty column beside stored text', { content: null, properties: { content: '[1]' } }, '[1]'],
    ['text, unchanged', { content: '[ ]', properties: { content: '[1]' } }, '[ ]'],
    ['a list', { content: [{ id: 'x', type: 'p' }] }, '[{"id":"x","type":"paragraph"}]'],
  ])('reads the content of a record with %s', (_name, fields, content) => {
    expect(transformBlockToPage(stored(fields)).content).toBe(content);
  });

  it('gives nothing for a missing record', () => {
    expect(transformBlockToPage(null)).toBeNull();
  });
});

describe('mergePageChildrenIntoContent', () => {
  it('lets child rows win over the same blocks and appends the others', () => {
    const page = transformBlockToPage(
      stored({
        content: JSON.stringify([
          { id: 'a', type: 'paragraph', emoji: 'kept', properties: { x: 1, y: 1 }, children: [{ text: 'old' }] },
          { id: 'only-content', type: 'divider' },
        ]),
      }),
    );
    const child = (id: string, type: string, properties: BlockRecord['properties']) =>
      stored({ id, type, parent_id: 'b1', properties });
    // Rows of type `page` and `database_row` are left out of the merge, so `sub` and `row` must
    // not appear in the result.
    const merged = mergePageChildrenIntoContent(page, [
      child('a', 'heading-1', { y: 2, children: [{ text: 'new' }] }),
      child('b', 'image', { url: 'https://a.example/x.png', children: [] }),
      child('sub', 'page', {}),
      child('row', 'database_row', {}),
    ]);
    // Block `a` takes its type and children from the row, keeps `emoji` because the row has none,
    // and joins the properties with the row's `y` of 2 winning. `b` is unknown to the content and
    // goes last.
    expect(JSON.parse(merged.content ?? '')).toEqual([
      { id: 'a', type: 'heading-1', emoji: 'kept', properties: { x: 1, y: 2 }, children: [{ text: 'new' }] },
      { id: 'only-content', type: 'divider' },
      {
        id: 'b',
        type: 'image',
        url: 'https://a.example/x.png',
        properties: { url: 'https://a.example/x.png' },
        children: [],
      },
    ]);
    // The merged text is written in both places, so neither holds an outdated copy.
    expect(merged.properties.content).toBe(merged.content);
  });
});
