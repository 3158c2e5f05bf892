// @vitest-environment happy-dom
import { describe, expect, it } from 'vitest';
import {
  collectTableOfContents,
  findHeadingAnchorElement,
  getHeadingAnchorId,
  pageAround,
  tableOfContentsOf,
} from './headingAnchors';

describe('heading anchors', () => {
  // Accents are split off and dropped, and runs of spaces and hyphens become one hyphen. Japanese
  // leaves no character of a slug, so the block's id has to serve, just as for an empty text.
  it.each([
    ['Café Menu', 'b', 'cafe-menu'],
    ['  A -- B!  ', 'b', 'a-b'],
    ['', 'b', 'heading-b'],
    ['日本', 'b', 'heading-b'],
  ])('of %o', (text, blockId, anchor) => {
    expect(getHeadingAnchorId(text, blockId)).toBe(anchor);
  });

  it('are listed, and found again from an old or encoded link', () => {
    document.body.innerHTML =
      '<div id="cafe-menu" data-heading-level="2">Café Menu</div><div id="x" data-heading-level="1"> </div>';
    expect(collectTableOfContents()).toEqual([
      { title: 'Café Menu', href: '#cafe-menu', level: 2, key: 'cafe-menu-0' },
    ]);
    // The first address matches as it is, the second after decoding and dropping the accent. The
    // third cannot be decoded and names no heading, so the title finds it.
    for (const href of ['#cafe-menu', '#Caf%C3%A9-Menu', '#100%']) {
      const found = findHeadingAnchorElement({ href, title: href === '#100%' ? 'café menu' : '' });
      expect(found?.id).toBe('cafe-menu');
    }
    expect(findHeadingAnchorElement({ href: '#nowhere' })).toBeNull();
  });

  it('are the same before they are drawn, and lead to the right one of two headings with the same text', () => {
    const heading = (id: string, text: string) => ({ id, type: 'heading-2', children: [{ text }] });
    const column = { id: 'c', type: 'column', children: [heading('b', ''), heading('d', 'Goals')] };
    // The empty heading gets no entry but still counts as a position, so the two equal headings
    // have the keys goals-0 and goals-2. Both ways of listing must count alike, or a link would
    // lead to the wrong one.
    document.body.innerHTML = ['goals', 'heading-b', 'goals']
      .map((id) => `<div id="${id}" data-heading-level="2">${id === 'goals' ? 'Goals' : ''}</div>`)
      .join('');
    const entries = tableOfContentsOf([heading('a', 'Goals'), column]);
    expect(entries).toEqual(collectTableOfContents());
    expect(entries.map((entry) => findHeadingAnchorElement(entry))).toEqual([
      document.body.firstElementChild,
      document.body.lastElementChild,
    ]);
  });

  it('lead to the heading of their own page, whatever else is called like it', () => {
    document.body.innerHTML =
      '<div id="root"><div class="block-editor-container"><a></a><div id="root" data-heading-level="1">Root</div></div></div>';
    // The outer element has the same id and comes first in the document, so only a search within
    // the container finds the heading.
    const page = pageAround(document.querySelector('a'));
    expect(findHeadingAnchorElement({ href: '#root' }, page)?.dataset.headingLevel).toBe('1');
  });
});
