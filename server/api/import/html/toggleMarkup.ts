/*
 * Turns the blocks of a toggle into one string of HTML, or hands them back as nested blocks.
 * toToggleBody cuts the list at the first block that holds a database at any depth, then tests the
 * part before the cut. One block there without markup is enough to leave the markup empty and put
 * that whole part into nested. toMarkup runs only when the test has passed, so blockMarkup returns
 * no null to it.
 */
import { indentOf, isNestedBlock, spansOf, takeLeading } from '../../../../src/shared/blockBuilders';
import { escapeHtml } from '../../../../src/shared/escape';
import type { EditorBlock, RichTextSpan } from '../../../../src/shared/records';

const MARK_TAGS = { code: 'code', bold: 'strong', italic: 'em', underline: 'u', strikethrough: 's' } as const;
const BLOCK_TAGS = new Map(
  Object.entries({ paragraph: 'div', 'heading-1': 'h1', 'heading-2': 'h2', 'heading-3': 'h3', quote: 'blockquote' }),
);
const LIST_TAGS = new Map(Object.entries({ 'bulleted-list': 'ul', 'numbered-list': 'ol' }));

function spanMarkup(span: RichTextSpan): string {
  // Escaping comes first, or the br tags put in for line breaks would be escaped too.
  let markup = escapeHtml(span.text).replaceAll('\n', '<br>');
  // Later marks wrap earlier ones, so a bold italic span gets strong inside em.
  for (const [mark, tag] of Object.entries(MARK_TAGS)) if (mark in span) markup = `<${tag}>${markup}</${tag}>`;
  return span.href ? `<a href="${escapeHtml(span.href)}">${markup}</a>` : markup;
}

const textMarkup = (block: EditorBlock) => spansOf(block).map(spanMarkup).join('') || '<br>';

function blockMarkup(block: EditorBlock): string | null {
  const tag = BLOCK_TAGS.get(block.type);
  if (tag) return `<${tag}>${textMarkup(block)}</${tag}>`;
  if (block.type === 'divider') return '<hr>';
  if (block.type === 'code') return `<pre>${spansOf(block)[0]?.text ?? ''}</pre>`;
  return null;
}

const holdsDatabase = (block: EditorBlock): boolean =>
  block.type === 'database' || (block.children ?? []).filter(isNestedBlock).some(holdsDatabase);

/**
 * A toggle's body is marked-up text where that can say it all, and blocks inside the toggle otherwise. A database stays
 * a block of the page, so it follows the toggle, with all that comes after it.
 */
export function toToggleBody(blocks: readonly EditorBlock[]) {
  const firstOutside = blocks.findIndex(holdsDatabase);
  const inside = firstOutside === -1 ? blocks : blocks.slice(0, firstOutside);
  const after = blocks.slice(inside.length);
  const { taken, rest } = takeLeading(inside, (block) => LIST_TAGS.has(block.type) || blockMarkup(block) !== null);
  return rest.length === 0 ? { markup: toMarkup(taken), nested: [], after } : { markup: '', nested: inside, after };
}

function toMarkup(blocks: readonly EditorBlock[]): string {
  let markup = '';
  const openLists: string[] = [];
  const closeLists = (depth: number) => {
    while (openLists.length > depth) markup += `</li></${openLists.pop()}>`;
  };
  for (const block of blocks) {
    const list = LIST_TAGS.get(block.type);
    if (list) {
      // Lists open one level at a time: an indent of 3 right after a top-level item gives depth 1.
      // The item before is still unclosed, so the deeper list lands inside it.
      const depth = Math.min(indentOf(block), openLists.length);
      closeLists(openLists[depth] === list ? depth + 1 : depth);
      markup += `${openLists.length > depth ? '</li>' : `<${list}>`}<li>${textMarkup(block)}`;
      openLists[depth] = list;
    } else {
      closeLists(0);
      markup += blockMarkup(block);
    }
  }
  closeLists(0);
  return markup;
}
