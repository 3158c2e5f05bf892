import { textBlock } from '../../../src/shared/blockBuilders';
import type { BlockType } from '../../../src/shared/blocks/blockTypes';

export const plainBlock = (text: string, type: BlockType = 'paragraph') => textBlock(type, [{ text }]);

const PARAGRAPH_LENGTH = 600;
const EXTRA_BLANKS = /(?<=[.!?])(?:[^\S ]|\s{2,})/g;

/** A transcript comes as one line; it is cut between sentences so that it can be read. */
export function toParagraphs(transcript: string): string[] {
  const text = transcript.trim();
  const paragraphs: string[] = [];
  const end = /(?<=[.!?])\s+/g;
  for (let start = 0; start < text.length; ) {
    end.lastIndex = start + PARAGRAPH_LENGTH;
    const found = end.exec(text);
    paragraphs.push(text.slice(start, found?.index).replaceAll(EXTRA_BLANKS, ' '));
    start = found ? end.lastIndex : text.length;
  }
  return paragraphs;
}
