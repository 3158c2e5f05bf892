import {
  createBlockOfType,
  getNestedBlocks,
  getTextRuns,
  getToggleContent,
  isBlockLike,
  isTextSpan,
} from '../../shared/blocks/blocks';
import { traitsOf } from '../../shared/blocks/blockTypes';
import { codeMarkupToText, textToCodeMarkup } from '../../shared/codeText';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { htmlToPlainText } from './pastedText';

/** Another type for the same text. Everything else starts from the new type's defaults. */
export function turnBlockInto(block: EditorBlock, type: string): EditorBlock {
  const fresh = createBlockOfType(type);
  if (!Array.isArray(fresh.children) || !Array.isArray(block.children)) return { ...fresh, id: block.id };
  let { children } = block;
  if (fresh.type === 'code' && block.type !== 'code') {
    const text = getTextRuns(block).map((run) => run.text);
    children = [{ text: textToCodeMarkup(text.join('')) }];
  } else if (block.type === 'code' && fresh.type !== 'code') {
    children = children.map((child) => (isTextSpan(child) ? { ...child, text: codeMarkupToText(child.text) } : child));
  }
  return { ...fresh, id: block.id, children };
}

/** What a block holds besides its text and another type has no place for, as blocks of their own. */
export function contentBeside(block: EditorBlock, type: string): EditorBlock[] {
  if (block.type === type) return [];
  const { media } = asRecord(block.properties);
  const images = block.type === 'callout' && Array.isArray(media) ? media.filter(isBlockLike) : [];
  const body = block.type === 'toggle' ? htmlToPlainText(`<pre>${getToggleContent(block)}</pre>`) : '';
  const lines = body.split(/\n+/).filter((line) => line.trim() !== '');
  return [
    ...(traitsOf(type).nested ? [] : getNestedBlocks(block)),
    ...lines.map((text) => ({ ...createBlockOfType('paragraph'), children: [{ text }] })),
    ...images,
  ];
}
