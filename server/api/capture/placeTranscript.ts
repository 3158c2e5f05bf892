import { dequal } from 'dequal';
import type { EditorBlock } from '../../../src/shared/records';
import { plainBlock, toParagraphs } from './paragraphs';
import { TRANSCRIPT_HEADING } from './recordingPage';

const isParagraphOf = (block: EditorBlock | undefined, text: string) =>
  block?.type === 'paragraph' && dequal(block.children, [{ text }]);

/**
 * The page with the final transcript. It replaces the live one only where that stands exactly as it was recorded;
 * otherwise it follows at the end, so that nothing the user typed is lost.
 */
export function placeTranscript(blocks: readonly EditorBlock[], live: string, final: string): EditorBlock[] {
  const draft = toParagraphs(live);
  const paragraphs = toParagraphs(final).map((text) => plainBlock(text));
  const start = blocks.findIndex((_, index) =>
    draft.every((text, offset) => isParagraphOf(blocks[index + offset], text)),
  );
  if (draft.length > 0 && start >= 0) return blocks.toSpliced(start, draft.length, ...paragraphs);
  return [...blocks, plainBlock(draft.length > 0 ? 'Full transcript' : TRANSCRIPT_HEADING, 'heading-2'), ...paragraphs];
}
