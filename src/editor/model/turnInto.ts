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
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { htmlToPlainText } from './pastedText';

/** What the others hold, a text has no place for: a table, a file, a picture, a link to a page. */
export const canTurnInto = ({ type }: EditorBlock): boolean => traitsOf(type).isOfferedInstead === true;

const hasPlaceForText = (type: string) => traitsOf(type).text !== null;

/** Another type for the same text. Everything else starts from the new type's defaults. */
export function turnBlockInto(block: EditorBlock, type: string): EditorBlock {
  const fresh = { ...createBlockOfType(type), id: block.id };
  if (!hasPlaceForText(type) || !Array.isArray(block.children)) return fresh;
  let { children } = block;
  if (type === 'code' && block.type !== 'code') {
    children = [{ text: textToCodeMarkup(runsToText(getTextRuns(block))) }];
  } else if (block.type === 'code' && type !== 'code') {
    children = children.map((child) => (isTextSpan(child) ? { ...child, text: codeMarkupToText(child.text) } : child));
  }
  return { ...fresh, children };
}

/** What another type has no place for, as blocks of their own. */
export function contentBeside(block: EditorBlock, type: string): EditorBlock[] {
  if (block.type === type) return [];
  if (!hasPlaceForText(type) && runsToText(getTextRuns(block)) !== '') return [{ ...block, id: generateUuid() }];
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
