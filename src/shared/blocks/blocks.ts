import { createBlockId, normalizeBlockType } from '../blockContent';
import { markDatabaseCopy } from '../copyBlocks';
import { asRecord, isPlainRecord } from '../json';
import type { EditorBlock, JsonRecord, RichTextSpan } from '../records';
import { runsToText } from '../textRuns';

export type BlockChild = RichTextSpan | EditorBlock;

/** The id of a new block. */
export const generateBlockId = createBlockId;

const EMPTY_TEXT: RichTextSpan[] = [{ text: '' }];

export function createBlockOfType(requestedType: string): EditorBlock {
  const type = normalizeBlockType(requestedType);
  const id = generateBlockId();
  switch (type) {
    case 'to_do':
      return { id, type, properties: { checked: false }, children: EMPTY_TEXT };
    case 'divider':
      return { id, type };
    case 'file':
      return { id, type, url: '', properties: {}, children: EMPTY_TEXT };
    case 'callout':
      return { id, type, properties: { icon: '💡' }, children: EMPTY_TEXT };
    case 'toggle':
      return { id, type, properties: { isOpen: false }, children: EMPTY_TEXT };
    case 'database':
      return { id, type, properties: { title: 'New database', _needsSetup: true }, children: [] };
    case 'page_link':
      return { id, type, properties: { page_id: null, title: '' }, children: [] };
    case 'synced_block':
      return { id, type, properties: { synced_from: null }, children: [createBlockOfType('paragraph')] };
    default:
      return { id, type, children: EMPTY_TEXT };
  }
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

const LIST_TYPES = new Set(['bulleted-list', 'numbered-list']);
const SPLITTABLE_TYPES = new Set([...LIST_TYPES, 'paragraph', 'heading-1', 'heading-2', 'heading-3', 'to_do']);

export const isListBlock = (block: EditorBlock): boolean => LIST_TYPES.has(block.type);
export const isNumberedBlock = (block: EditorBlock): boolean => block.type === 'numbered-list';
export const isSplittableTextBlock = (block: EditorBlock): boolean => SPLITTABLE_TYPES.has(block.type);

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
  makeId: (block: EditorBlock) => string = generateBlockId,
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

const JOINS_TEXT = new Set([
  ...['paragraph', 'heading-1', 'heading-2', 'heading-3', 'bulleted-list', 'numbered-list', 'to_do', 'quote'],
  ...['callout', 'toggle'],
]);

/** Whether text from another block can go on in this one. */
export const joinsText = ({ type }: EditorBlock): boolean => JOINS_TEXT.has(type);
