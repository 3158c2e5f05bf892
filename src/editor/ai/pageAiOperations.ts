import { apiRequest } from '../../core/backend/apiRequest';
import { createBlockOfType, getNestedBlocks, getTextRuns } from '../../shared/blocks/blocks';
import { findBlockPlace, findTopBlock } from '../../shared/blocks/blockTree';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { textToCodeMarkup } from '../../shared/codeText';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { PageAiOperation } from '../../shared/pageAiOperations';
import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { sanitizePastedBlock } from '../model/pasteBlocks';

const textWithoutCommand = (block: EditorBlock | undefined) =>
  runsToText(block ? getTextRuns(block) : [])
    .trim()
    .replace(/^\/\S*\s*/, '');

/** Where in the page the menu was opened. A nested block has the position and neighbors of the block that holds it. */
export function buildAiFocusContext(blocks: EditorBlock[], blockId: string) {
  const top = findTopBlock(blocks, blockId);
  const blockIndex = top ? blocks.indexOf(top) : -1;
  const textAt = (offset: number) => (top ? textWithoutCommand(blocks[blockIndex + offset]) : '');
  const text = textWithoutCommand(findBlockPlace(blocks, blockId)?.block);
  return { blockId, blockIndex, text, previousText: textAt(-1), nextText: textAt(1) };
}

const TEXT_TYPES = new Set([
  ...['paragraph', 'heading-1', 'heading-2', 'heading-3', 'quote'],
  ...['bulleted-list', 'numbered-list', 'to_do'],
]);
/** Many models end a longer answer in the middle. */
const MAX_PASSAGE_LENGTH = 10_000;

const isText = (block: EditorBlock): boolean => TEXT_TYPES.has(block.type) && getNestedBlocks(block).every(isText);

/** The text around a line that can be rewritten: up to the next block that is none, like a picture or a database. */
export function findPassage(siblings: readonly EditorBlock[], blockId: string): EditorBlock[] {
  const at = siblings.findIndex(({ id }) => id === blockId);
  let room = MAX_PASSAGE_LENGTH;
  const takeFrom = (nearestFirst: readonly EditorBlock[]) => {
    const end = nearestFirst.findIndex((block) => {
      room -= getBlockPlainText(block).length;
      return !isText(block) || room < 0;
    });
    return end < 0 ? nearestFirst : nearestFirst.slice(0, end);
  };
  const above = takeFrom(siblings.slice(0, at + 1).reverse()).toReversed();
  return [...above, ...takeFrom(siblings.slice(at + 1))].filter((block) => getBlockPlainText(block) !== '');
}

/** Whether each block of a rewritten passage is an old one with other words, and not another one in its place. */
export const hasCounterparts = (passage: readonly EditorBlock[], rewritten: readonly EditorBlock[]): boolean =>
  passage.length === rewritten.length && passage.every(({ type }, index) => type === rewritten[index]?.type);

/** Puts a rewritten passage in the place of the old one. Where each block has its counterpart, it stays the same block. */
export function replacePassage(
  siblings: readonly EditorBlock[],
  passage: readonly EditorBlock[],
  rewritten: readonly EditorBlock[],
): EditorBlock[] {
  const indexOf = ({ id }: EditorBlock) => passage.findIndex((block) => block.id === id);
  if (hasCounterparts(passage, rewritten)) {
    return siblings.map((block) => {
      const next = rewritten[indexOf(block)];
      return next ? { ...next, id: block.id, properties: { ...block.properties, ...next.properties } } : block;
    });
  }
  const isReplaced = (block: EditorBlock) => indexOf(block) >= 0;
  const [first, end] = [siblings.findIndex(isReplaced), siblings.findLastIndex(isReplaced) + 1];
  const isBlank = (block: EditorBlock) => isText(block) && getBlockPlainText(block) === '';
  // What somebody has written or put between its lines since stays below it.
  const added = siblings.slice(first, end).filter((block) => !isReplaced(block) && !isBlank(block));
  return siblings.toSpliced(first, end - first, ...rewritten, ...added);
}

export interface PageAiOperationRequest {
  operation: PageAiOperation;
  pageId: string | undefined;
  provider: string | undefined;
  model: string | undefined;
  prompt: string | undefined;
  context: {
    title: string;
    blocks: readonly EditorBlock[];
    focus: ReturnType<typeof buildAiFocusContext>;
    passage?: EditorBlock[];
  };
}

export const requestPageAiOperation = (body: PageAiOperationRequest, signal: AbortSignal): Promise<unknown> =>
  apiRequest('/v1/talvodocs/ai/operations', {
    method: 'POST',
    body,
    signal,
    fallbackMessage: (status, text) => text || `TalvoDocs AI request failed with status ${status}`,
  });

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function toBlock(value: unknown): EditorBlock {
  const { type, text, children, properties, id: _id, ...fields } = asRecord(value);
  const fresh = createBlockOfType(nonEmptyText(type) ?? 'paragraph');
  const plain = String(text ?? '');
  // It comes from outside, so it is filtered like a paste.
  return sanitizePastedBlock({
    ...fields,
    ...fresh,
    children: Array.isArray(children) ? children : [{ text: fresh.type === 'code' ? textToCodeMarkup(plain) : plain }],
    properties: { ...fresh.properties, ...asRecord(properties) },
  });
}

export function extractAiResultBlocks(answer: unknown): EditorBlock[] {
  const { blockOps, blocks } = asRecord(answer);
  const inserted = listOf(blockOps)
    .map(asRecord)
    .flatMap((operation) => (operation.type === 'insert_blocks' ? listOf(operation.blocks) : []));
  return (inserted.length > 0 ? inserted : listOf(blocks)).map(toBlock);
}

export const getAiReviewBlockLabel = (block: EditorBlock): string => getBlockPlainText(block) || block.type;
