import { type BlockType, traitsOf } from './blocks/blockTypes';
import { escapeHtml } from './escape';
import { generateUuid } from './ids';
import { asRecord, isPlainRecord } from './json';
import type { EditorBlock, JsonRecord } from './records';
import { runsToText, runText } from './textRuns';

/** Block type names of older and foreign content, and the editor's name for each. */
export const BLOCK_TYPE_ALIASES: Readonly<Record<string, BlockType>> = {
  text: 'paragraph',
  p: 'paragraph',
  heading1: 'heading-1',
  heading_1: 'heading-1',
  h1: 'heading-1',
  heading2: 'heading-2',
  heading_2: 'heading-2',
  h2: 'heading-2',
  heading3: 'heading-3',
  heading_3: 'heading-3',
  h3: 'heading-3',
  bulletlistitem: 'bulleted-list',
  bullet_list_item: 'bulleted-list',
  bulletListItem: 'bulleted-list',
  bulletedlist: 'bulleted-list',
  bulleted_list: 'bulleted-list',
  listitem: 'bulleted-list',
  orderedlistitem: 'numbered-list',
  ordered_list_item: 'numbered-list',
  orderedListItem: 'numbered-list',
  numberedlist: 'numbered-list',
  numbered_list: 'numbered-list',
  todo: 'to_do',
  checkbox: 'to_do',
  check_list_item: 'to_do',
  hr: 'divider',
  horizontal_rule: 'divider',
  'horizontal-rule': 'divider',
};

/** List item names that stay as they are in storage, and are only read as the editor's. */
const LIST_ITEM_ALIASES: Readonly<Record<string, BlockType>> = {
  bulleted_list_item: 'bulleted-list',
  'list-item': 'bulleted-list',
  list_item: 'bulleted-list',
  numbered_list_item: 'numbered-list',
};

const CANONICAL_TYPES = new Map(Object.entries({ ...BLOCK_TYPE_ALIASES, ...LIST_ITEM_ALIASES }));

/** The one name of a block type. Applied where blocks enter the editor or an export, so nothing else lists aliases. */
export function normalizeBlockType(type: string): string {
  return CANONICAL_TYPES.get(type) ?? type;
}

function resolveBlockType(block: JsonRecord): string {
  const type = String(block.type ?? '').trim();
  if (type === '') return 'paragraph';
  if (type === 'heading') {
    const level = Number(asRecord(block.attrs).level ?? asRecord(block.properties).level ?? block.level);
    return level === 1 || level === 2 || level === 3 ? `heading-${level}` : 'heading-2';
  }
  return Object.hasOwn(BLOCK_TYPE_ALIASES, type) ? (BLOCK_TYPE_ALIASES[type] ?? type) : type;
}

/** The text of a foreign content tree, depth first. */
function contentNodesText(nodes: unknown[]): string {
  return nodes
    .map((node) => {
      const { content } = asRecord(node);
      return runText(node) || (Array.isArray(content) ? contentNodesText(content) : '');
    })
    .join('');
}

function findImageUrl(block: JsonRecord): string | null {
  const properties = asRecord(block.properties);
  const attrs = asRecord(block.attrs);
  const candidates = [block.url, block.src, properties.url, properties.src, attrs.src, attrs.url];
  for (const candidate of candidates) {
    if (typeof candidate === 'string' && candidate.trim() !== '') return candidate.trim();
  }
  return null;
}

/** Phones and clipboards store the name of a picture as its text; that is no caption. */
export const isBareImageName = (text: string): boolean =>
  /^[^/\\]*\.(png|jpe?g|webp|gif|heic|heif)$/i.test(text.trim());

const holdsMore = (node: unknown) => [asRecord(node).children, asRecord(node).content].some(Array.isArray);

/** One stored block in the editor's shape, whatever older or foreign shape it was saved in. */
export function normalizeStoredBlock(block: JsonRecord): EditorBlock;
export function normalizeStoredBlock(block: unknown): unknown;
export function normalizeStoredBlock(block: unknown): unknown {
  if (!isPlainRecord(block)) return block;
  const { attrs: _attrs, src: _src, ...rest } = block;
  const id = block.id === undefined || block.id === null || block.id === '' ? generateUuid() : String(block.id);
  const result: EditorBlock = { ...rest, id, type: resolveBlockType(block) };
  if (!Array.isArray(block.children) || block.children.length === 0) {
    const { content } = block;
    const text = Array.isArray(content) ? contentNodesText(content) : content;
    const isToggle = result.type === 'toggle' && (Boolean(block.summary) || !Array.isArray(content));
    if (typeof block.text === 'string') result.children = [{ text: block.text }];
    // A toggle keeps the markup of its body there, and its heading in `summary`.
    else if (isToggle && Array.isArray(content) && content.some(holdsMore)) {
      result.children = content.map((node) => normalizeStoredBlock(asRecord(node)));
    } else if (isToggle) result.content = text === content ? content : escapeHtml(String(text));
    else if (typeof text === 'string') result.children = [{ text }];
  }
  if (result.type === 'image') {
    const url = findImageUrl(block);
    if (url !== null) result.url = url;
  }
  if (typeof result.text === 'string') delete result.text;
  if (Array.isArray(result.content)) delete result.content;
  return result;
}

export function parseBlockList(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  if (typeof value !== 'string') return [];
  const text = value.trim();
  if (text === '' || text === '[]') return [];
  try {
    const parsed: unknown = JSON.parse(text);
    return Array.isArray(parsed) ? parsed : [];
  } catch {
    return [{ id: generateUuid(), type: 'paragraph', children: [{ text }] }];
  }
}

function firstWebAddress(block: JsonRecord): string | null {
  if (!Array.isArray(block.children)) return null;
  return runsToText(block.children).match(/https?:\/\/[^\s)]+/)?.[0] ?? null;
}

/** Imports leave an image's address in the text of one of the next two blocks. */
function recoverImageUrls(blocks: unknown[]): void {
  blocks.forEach((block, index) => {
    if (!isPlainRecord(block) || block.type !== 'image' || findImageUrl(block) !== null) return;
    for (const next of [blocks[index + 1], blocks[index + 2]]) {
      if (!isPlainRecord(next) || next.type === 'image') continue;
      const url = firstWebAddress(next);
      if (url !== null) {
        block.url = url;
        return;
      }
    }
  });
}

export interface NormalizeOptions {
  /** Give an image without an address the first one in the next two blocks. Right for imports, wrong when saving. */
  recoverImages?: boolean;
}

/** A page's block list from its JSON text or a list, repaired and in the editor's shape. */
export function normalizeBlockContent(value: unknown, { recoverImages = true }: NormalizeOptions = {}): EditorBlock[] {
  const blocks = parseBlockList(value).map((block) => normalizeStoredBlock(block));
  if (recoverImages) recoverImageUrls(blocks);
  // Entries that are no objects pass through untouched: what is stored is never thrown away here.
  return blocks as EditorBlock[];
}

/** Whether a block holds something that a person put there. */
function isMeaningfulBlock(block: unknown): boolean {
  if (!isPlainRecord(block)) return false;
  const properties = asRecord(block.properties);
  const holds = (...keys: string[]) => keys.some((key) => Boolean(block[key] || properties[key]));
  if (traitsOf(String(block.type)).isMedia) return holds('url', 'src');
  if (block.type === 'database' || block.type === 'database_embed') return holds('database_id');
  return Array.isArray(block.children) && runsToText(block.children).trim() !== '';
}

export function isBlockContentEmpty(blocks: unknown): boolean {
  return !Array.isArray(blocks) || !blocks.some(isMeaningfulBlock);
}

export function serializeBlockContent(value: unknown, options?: NormalizeOptions): string {
  return JSON.stringify(normalizeBlockContent(value, options));
}
