import { checkboxSign, indentOf, spansOf, takeLeading } from '../../../../src/shared/blockBuilders';
import { escapeHtml } from '../../../../src/shared/escape';
import { asRecord } from '../../../../src/shared/json';
import type { EditorBlock, RichTextSpan } from '../../../../src/shared/records';

const MARK_TAGS = { code: 'code', bold: 'strong', italic: 'em', underline: 'u', strikethrough: 's' } as const;
const BLOCK_TAGS = new Map(
  Object.entries({ paragraph: 'div', 'heading-1': 'h1', 'heading-2': 'h2', 'heading-3': 'h3', quote: 'blockquote' }),
);
const LIST_TAGS = new Map(Object.entries({ 'bulleted-list': 'ul', 'numbered-list': 'ol', to_do: 'ul' }));

function spanMarkup(span: RichTextSpan): string {
  let markup = escapeHtml(span.text).replaceAll('\n', '<br>');
  for (const [mark, tag] of Object.entries(MARK_TAGS)) if (mark in span) markup = `<${tag}>${markup}</${tag}>`;
  return span.href ? `<a href="${escapeHtml(span.href)}">${markup}</a>` : markup;
}

const textMarkup = (block: EditorBlock) =>
  (block.type === 'to_do' ? checkboxSign(block) : '') + spansOf(block).map(spanMarkup).join('') || '<br>';

function blockMarkup(block: EditorBlock): string | null {
  const tag = BLOCK_TAGS.get(block.type);
  if (tag) return `<${tag}>${textMarkup(block)}</${tag}>`;
  if (block.type === 'divider') return '<hr>';
  if (block.type === 'code') return `<pre>${spansOf(block)[0]?.text ?? ''}</pre>`;
  const { icon, media } = asRecord(block.properties);
  if (block.type === 'callout' && !media)
    return `<blockquote>${escapeHtml(String(icon))} ${textMarkup(block)}</blockquote>`;
  if (block.type !== 'toggle') return null;
  return `<ul><li>${textMarkup(block)}${typeof block.content === 'string' ? block.content : ''}</li></ul>`;
}

/** A toggle's body is marked-up text. From the first block that cannot be written so, the rest stays blocks. */
export function toToggleBody(blocks: readonly EditorBlock[]): { markup: string; rest: EditorBlock[] } {
  let markup = '';
  const openLists: string[] = [];
  const closeLists = (depth: number) => {
    while (openLists.length > depth) markup += `</li></${openLists.pop()}>`;
  };
  const { taken, rest } = takeLeading(blocks, (block) => LIST_TAGS.has(block.type) || blockMarkup(block) !== null);
  for (const block of taken) {
    const list = LIST_TAGS.get(block.type);
    if (list) {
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
  return { markup, rest };
}
