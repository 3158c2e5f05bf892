import { textBlock } from '../../../src/shared/blockBuilders';
import type { BlockType } from '../../../src/shared/blocks/blockTypes';

export const plainBlock = (text: string, type: BlockType = 'paragraph') => textBlock(type, [{ text }]);

const PARAGRAPH_LENGTH = 600;

/** A transcript comes as one line; it is cut between sentences so that it can be read. */
export function toParagraphs(transcript: string): string[] {
  const paragraphs: string[] = [];
  for (const sentence of transcript.trim().split(/(?<=[.!?])\s+/)) {
    const last = paragraphs.at(-1);
    if (last !== undefined && last.length < PARAGRAPH_LENGTH) paragraphs[paragraphs.length - 1] = `${last} ${sentence}`;
    else if (sentence) paragraphs.push(sentence);
  }
  return paragraphs;
}
