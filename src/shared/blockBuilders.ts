/** Blocks in the editor's form, for whoever turns other text into a page. */
import { textToCodeMarkup } from './codeText';
import { generateUuid } from './ids';
import type { EditorBlock, JsonRecord, RichTextSpan } from './records';

export type Marks = Omit<RichTextSpan, 'text'>;

export const isSafeLink = (href: string): boolean => /^(?:https?:\/\/|mailto:|tel:)/i.test(href);

const marksKey = ({ text: _text, ...marks }: RichTextSpan) => JSON.stringify(Object.entries(marks).sort());

/** Neighbors with the same marks joined, without white space at the end; never an empty list. */
export function tidySpans(spans: readonly RichTextSpan[]): RichTextSpan[] {
  const joined: RichTextSpan[] = [];
  for (const span of spans) {
    if (span.text === '') continue;
    const last = joined.at(-1);
    if (last && marksKey(last) === marksKey(span)) last.text += span.text;
    else joined.push({ ...span });
  }
  for (let last = joined.at(-1); last; last = joined.at(-1)) {
    last.text = last.text.trimEnd();
    if (last.text !== '') break;
    joined.pop();
  }
  return joined.length > 0 ? joined : [{ text: '' }];
}

export function spansOf(block: EditorBlock): RichTextSpan[] {
  return (block.children ?? []).filter((child): child is RichTextSpan => typeof child.text === 'string');
}

export const spansText = (spans: readonly RichTextSpan[]): string => spans.map(({ text }) => text).join('');

export function newBlock(type: string, fields: JsonRecord = {}): EditorBlock {
  return { id: generateUuid(), type, ...fields };
}

export function textBlock(type: string, spans: readonly RichTextSpan[], properties: JsonRecord = {}): EditorBlock {
  return newBlock(type, { children: tidySpans(spans), ...(Object.keys(properties).length > 0 && { properties }) });
}

export const headingType = (level: number): string => `heading-${Math.min(level, 3)}`;

const LANGUAGE_NAMES = new Map(
  Object.entries({
    js: 'javascript',
    ts: 'typescript',
    py: 'python',
    sh: 'bash',
    shell: 'bash',
    'c++': 'cpp',
    'c#': 'csharp',
    yml: 'yaml',
    md: 'markdown',
    plain: 'text',
  }),
);

export function codeBlock(code: string, language: string | null | undefined): EditorBlock {
  const name = language?.toLowerCase() || 'text';
  return newBlock('code', { language: LANGUAGE_NAMES.get(name) ?? name, children: [{ text: textToCodeMarkup(code) }] });
}

export function tableBlock(rows: string[][], hasHeaders: boolean): EditorBlock {
  return newBlock('table', { headers: hasHeaders ? (rows[0] ?? []) : [], rows });
}

export function imageBlock(url: string, caption: string, width?: number): EditorBlock {
  return newBlock('image', { url, ...(width && { width }), children: [{ text: caption }] });
}

/** A quote or callout holds one text: the paragraphs at its start become its lines, and other blocks follow it. */
function splitLeadingText(blocks: readonly EditorBlock[]): { spans: RichTextSpan[]; rest: EditorBlock[] } {
  const firstOther = blocks.findIndex(({ type }) => type !== 'paragraph');
  const count = firstOther === -1 ? blocks.length : firstOther;
  const spans = blocks.slice(0, count).flatMap((block) => [...spansOf(block), { text: '\n' }]);
  return { spans, rest: blocks.slice(count) };
}

export function quoteBlocks(content: readonly EditorBlock[], properties: JsonRecord = {}): EditorBlock[] {
  const { spans, rest } = splitLeadingText(content);
  return spans.length === 0 && rest.length > 0 ? rest : [textBlock('quote', spans, properties), ...rest];
}

export function calloutBlocks(content: readonly EditorBlock[], properties: JsonRecord): EditorBlock[] {
  const [first, ...others] = content;
  const title = first?.type.startsWith('heading') && spansOf(first).map((span) => ({ ...span, bold: true }));
  const { spans, rest } = splitLeadingText(title ? [textBlock('paragraph', title), ...others] : content);
  const firstOther = rest.findIndex(({ type }) => type !== 'image');
  const media = rest.splice(0, firstOther === -1 ? rest.length : firstOther);
  return [textBlock('callout', spans, { ...properties, ...(media.length > 0 && { media }) }), ...rest];
}
