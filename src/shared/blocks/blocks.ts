import { normalizeBlockType } from '../blockContent';
import { markDatabaseCopy } from '../copyBlocks';
import { generateUuid } from '../ids';
import { asRecord, isPlainRecord } from '../json';
import type { EditorBlock, JsonRecord, RichTextSpan } from '../records';
import { runsToText } from '../textRuns';
import { EMPTY_TEXT, traitsOf } from './blockTypes';

export type BlockChild = RichTextSpan | EditorBlock;

/** Columns and synced content keep a line to write in. */
export const needsLine = ({ type }: EditorBlock): boolean =>
  traitsOf(type).caret === 'inside' && type !== 'column_list';

export function createBlockOfType(requestedType: string): EditorBlock {
  const type = normalizeBlockType(requestedType);
  const { fields = { children: EMPTY_TEXT } } = traitsOf(type);
  const block: EditorBlock = { id: generateUuid(), type, ...fields };
  return needsLine(block) ? { ...block, children: [createBlockOfType('paragraph')] } : block;
}

/** A record with its own id and type: a block, as opposed to a run of text. */
export function isBlockLike(value: unknown): value is EditorBlock {
  return isPlainRecord(value) && typeof value.id === 'string' && typeof value.type === 'string';
}

export function isTextSpan(value: unknown): value is RichTextSpan {
  return isPlainRecord(value) && typeof value.text === 'string';
}

export function getTextRuns(block: EditorBlock): RichTextSpan[] {
  return Array.isArray(block.children) ? block.children.filter(isTextSpan) : [];
}

/** The blocks that stand inside a block: nested list items, columns, synced content. */
export function getNestedBlocks(block: EditorBlock): EditorBlock[] {
  return Array.isArray(block.children) ? block.children.filter(isBlockLike) : [];
}

/** The databases among the blocks and inside them. Those in a synced block belong to every page that shows it. */
export const databasesIn = (blocks: readonly EditorBlock[]): EditorBlock[] =>
  blocks.flatMap((block) => {
    if (block.type === 'database') return [block];
    return block.type === 'synced_block' ? [] : databasesIn(getNestedBlocks(block));
  });

/** The markup in the body of a toggle, wherever an import left it. */
export function getToggleContent({ content, properties }: EditorBlock): string {
  return typeof content === 'string' && content !== '' ? content : runsToText(asRecord(properties).content);
}

export function isToggleOpen(block: EditorBlock): boolean {
  return typeof block.isOpen === 'boolean' ? block.isOpen : Boolean(asRecord(block.properties).isOpen);
}

export const isNumberedBlock = ({ type }: EditorBlock): boolean => type === 'numbered-list';
/** An item of a list that goes on by itself; a to-do stands alone. */
export function isListBlock({ type }: EditorBlock): boolean {
  const { item } = traitsOf(type);
  return item === 'bullet' || item === 'number';
}
/** A line of text, which Enter splits. */
export const isSplittableTextBlock = ({ type }: EditorBlock): boolean => traitsOf(type).text === 'line';
/** A text with a frame around it, in which Enter stays. */
export function isFramedBlock({ type }: EditorBlock): boolean {
  const { text } = traitsOf(type);
  return text === 'framed' || text === 'code';
}

export function getIndent(block: EditorBlock): number {
  const indent = Number(asRecord(block.properties).indent);
  return Number.isFinite(indent) ? Math.max(0, indent) : 0;
}

/**
 * Counts through a list of blocks: gives each numbered item its number, and 0 to all others. Each level counts for itself,
 * and what stands deeper does not interrupt it.
 */
export function countListItems(): (block: EditorBlock) => number {
  const counts = new Map<number, number>();
  return (block) => {
    const level = getIndent(block);
    for (const other of counts.keys()) if (other > level) counts.delete(other);
    const number = isNumberedBlock(block) ? (counts.get(level) ?? 0) + 1 : 0;
    counts.set(level, number);
    return number;
  };
}

/** What a block's own row in the table of blocks keeps in `properties`. */
export function toPersistedBlockProperties(block: EditorBlock): JsonRecord {
  const { url, width, language } = block;
  return {
    ...asRecord(block.properties),
    ...(url !== undefined && { url }),
    ...(width !== undefined && { width }),
    ...(language !== undefined && { language }),
    children: block.children ?? [],
  };
}

function deepCopy<Value>(value: Value): Value;
function deepCopy(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((entry: unknown) => deepCopy(entry));
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, deepCopy(entry)]));
}

/** A copy that shares no block id with its source, at any depth, unless `makeId` keeps one. */
export function cloneBlockWithFreshIds(
  block: EditorBlock,
  makeId: (block: EditorBlock) => string = generateUuid,
): EditorBlock {
  const { onRowClick: _transient, children, ...fields } = block;
  const copy: EditorBlock = { ...deepCopy(fields), id: makeId(block), type: block.type };
  if (Array.isArray(children)) {
    copy.children = children.map((child) =>
      isBlockLike(child) ? cloneBlockWithFreshIds(child, makeId) : deepCopy(child),
    );
  }
  return markDatabaseCopy(copy, block);
}

/** Whether text from another block can go on in this one. */
export function joinsText({ type }: EditorBlock): boolean {
  const { text } = traitsOf(type);
  return text === 'line' || text === 'framed';
}
