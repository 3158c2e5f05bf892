import { codeMarkupToText } from '../codeText';
import { asRecord, isPlainRecord } from '../json';
import type { EditorBlock, RichTextSpan } from '../records';
import { getTextRuns, isBlockLike, isTextSpan } from './blocks';

/** Every run of text in a list of spans and blocks, depth first. */
export function collectRichTextSpans(list: unknown): RichTextSpan[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry: unknown) => {
    const own = isTextSpan(entry) ? [entry] : [];
    return isPlainRecord(entry) && Array.isArray(entry.children)
      ? [...own, ...collectRichTextSpans(entry.children)]
      : own;
  });
}

export function getRichTextPlainText(list: unknown): string {
  return collectRichTextSpans(list)
    .map((span) => span.text)
    .join('');
}

/** One line for the block's own text and one for each nested block; spaces between runs are kept. */
function childrenText(children: readonly unknown[]): string {
  const parts: string[] = [];
  let run = '';
  for (const child of children) {
    if (isTextSpan(child)) {
      run += child.text;
    } else if (isBlockLike(child)) {
      parts.push(run, getBlockPlainText(child));
      run = '';
    }
  }
  return [...parts, run]
    .map((part) => part.trim())
    .filter((part) => part !== '')
    .join('\n');
}

function titleText(title: unknown): string {
  if (typeof title === 'string') return title.trim();
  if (!Array.isArray(title)) return '';
  return title
    .map((entry: unknown) => {
      if (isBlockLike(entry)) return getBlockPlainText(entry);
      return isTextSpan(entry) ? entry.text : '';
    })
    .join('')
    .trim();
}

/** What a block says. One that has no place for words is called by its type; an empty line says nothing. */
export function getBlockPlainText(block: EditorBlock): string {
  const properties = asRecord(block.properties);
  const url = typeof block.url === 'string' ? block.url : properties.url;
  const text = Array.isArray(block.children) ? childrenText(block.children) : '';
  return (
    (block.type === 'code' ? codeMarkupToText(text) : text) ||
    titleText(properties.title) ||
    (typeof url === 'string' ? url.trim() : '') ||
    (getTextRuns(block).length > 0 ? '' : block.type)
  );
}
