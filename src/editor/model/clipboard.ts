import { escapeHtml } from '../../shared/escape';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { colorTokenKey, normalizeBlockAppearance } from '../colors/colors';
import { isBlockLike, isTextSpan } from './blocks';
import type { PastedData } from './pastedText';
import { getBlockPlainText } from './plainText';

export const BLOCK_CLIPBOARD_MIME = 'application/x-talvomindra-blocks';
const CLIPBOARD_SOURCE = 'talvomindra.blocks';
const CLIPBOARD_VERSION = 1;

/** The drag data type that carries the id of an image block dragged inside its page. */
export const IMAGE_BLOCK_DRAG_TYPE = 'application/x-talvomindra-image-block-id';

export function serializeBlockClipboard(blocks: readonly EditorBlock[]): string {
  return JSON.stringify({ source: CLIPBOARD_SOURCE, version: CLIPBOARD_VERSION, blocks });
}

export function parseBlockClipboardJson(text: string): EditorBlock[] {
  try {
    const payload: unknown = JSON.parse(text);
    if (!isPlainRecord(payload) || payload.source !== CLIPBOARD_SOURCE) return [];
    if (payload.version !== CLIPBOARD_VERSION || !Array.isArray(payload.blocks)) return [];
    return payload.blocks.filter(isBlockLike);
  } catch {
    return [];
  }
}

export function readBlockClipboard(transfer: PastedData | null | undefined): EditorBlock[] {
  if (!transfer) return [];
  const blocks = parseBlockClipboardJson(transfer.getData(BLOCK_CLIPBOARD_MIME));
  return blocks.length > 0 ? blocks : parseBlockClipboardJson(transfer.getData(`web ${BLOCK_CLIPBOARD_MIME}`));
}

function toSafeClipboardHref(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = value.trim();
  return /^(?:https?:|mailto:|tel:|\/|#)/i.test(text) ? text : null;
}

const textToHtml = (text: string) => escapeHtml(text).replaceAll('\n', '<br />');

const MARK_ELEMENTS = [
  [['code'], 'code'],
  [['strikethrough', 'strike'], 'del'],
  [['underline'], 'u'],
  [['italic'], 'em'],
  [['bold'], 'strong'],
] as const;

function richTextSpanToClipboardHtml(span: unknown): string {
  const record = asRecord(span);
  let html = typeof record.text === 'string' ? textToHtml(record.text) : '';
  for (const [marks, element] of MARK_ELEMENTS) {
    if (marks.some((mark) => record[mark])) html = `<${element}>${html}</${element}>`;
  }
  const color = colorTokenKey(record.textColor);
  const colorAttribute = color ? ` data-talvomindra-text-color="${escapeHtml(color)}"` : '';
  const href = toSafeClipboardHref(record.href ?? record.url);
  if (href) return `<a href="${escapeHtml(href)}"${colorAttribute}>${html}</a>`;
  return color ? `<span${colorAttribute}>${html}</span>` : html;
}

const HEADING = /^heading[-_]([123])$/;

function blockToClipboardHtml(block: EditorBlock): string {
  const text = getBlockPlainText(block);
  const properties = asRecord(block.properties);
  const url = [block.url, properties.url].find((value) => typeof value === 'string' && value.trim() !== '');
  if (block.type === 'image' && typeof url === 'string') {
    const caption = text !== '' && text !== url ? `<figcaption>${escapeHtml(text)}</figcaption>` : '';
    return `<figure data-talvomindra-block-type="image"><img src="${escapeHtml(url)}" alt="" />${caption}</figure>`;
  }
  const level = HEADING.exec(block.type)?.[1];
  const element = level ? `h${level}` : 'p';
  const appearance = normalizeBlockAppearance(properties.appearance);
  const attributes = [
    ['block-type', block.type],
    ['text-color', colorTokenKey(appearance.textColor)],
    ['background-color', colorTokenKey(appearance.backgroundColor)],
  ]
    .filter(([, value]) => value)
    .map(([name, value]) => ` data-talvomindra-${name}="${escapeHtml(value ?? '')}"`)
    .join('');
  const hasSpans = block.type !== 'code' && Array.isArray(block.children) && block.children.some(isTextSpan);
  const content = hasSpans
    ? (block.children ?? []).filter(isTextSpan).map(richTextSpanToClipboardHtml).join('')
    : textToHtml(text);
  return `<${element}${attributes}>${content}</${element}>`;
}

export function blocksToClipboardHtml(blocks: readonly EditorBlock[]): string {
  return blocks.map(blockToClipboardHtml).join('');
}

export function blocksToClipboardText(blocks: readonly EditorBlock[]): string {
  return blocks
    .map(getBlockPlainText)
    .filter((text) => text.trim() !== '')
    .join('\n\n');
}

/** An image block leaves the list and becomes the last picture of the callout. */
export function moveImageIntoCallout(blocks: EditorBlock[], imageId: string, calloutId: string): EditorBlock[] {
  const image = blocks.find((block) => block.id === imageId && block.type === 'image');
  const callout = blocks.find((block) => block.id === calloutId && block.type === 'callout');
  if (!image || !callout) return blocks;
  const properties = asRecord(callout.properties);
  const media: unknown[] = Array.isArray(properties.media) ? properties.media : [];
  if (media.some((entry) => isBlockLike(entry) && entry.id === imageId)) return blocks;
  return blocks
    .filter((block) => block !== image)
    .map((block) =>
      block === callout ? { ...callout, properties: { ...properties, media: [...media, image] } } : block,
    );
}
