import type { JsonRecord, RichTextRun } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';

const EMPTY_RUN = { type: 'text' as const, text: { content: '' }, plain_text: '' };

/** A text as titles and text values are stored. */
export function toRichText(text: string | null | undefined): RichTextRun[] {
  const content = text ?? '';
  // Copies, not literals: V8 pretenures a literal whose objects all survive, which slows a long import.
  const run = { ...EMPTY_RUN };
  run.text = { ...EMPTY_RUN.text };
  run.text.content = content;
  run.plain_text = content;
  return Array.of(run);
}

/** The plain text of any stored value. */
export function extractTextFromRichText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === null || value === undefined) return '';
  try {
    if (Array.isArray(value)) return value.length === 1 ? elementText(value[0]) : value.map(elementText).join('');
    return isRecord(value) ? recordText(value) : plainText(value);
  } catch (error) {
    console.error('Error in extractTextFromRichText:', value, error);
    return '';
  }
}

function elementText(element: unknown): string {
  if (typeof element === 'string') return element;
  if (element === null || element === undefined) return '';
  if (Array.isArray(element)) return element.map(elementText).join('');
  return isRecord(element) ? recordText(element) : plainText(element);
}

function recordText(record: JsonRecord): string {
  if (record.plain_text !== undefined) return plainText(record.plain_text);
  if (isRecord(record.text) && record.text.content !== undefined) return plainText(record.text.content);
  if (record.text !== undefined) return plainText(record.text);
  if (record.start) return plainText(record.start);
  // Older rows keep the runs one level deeper: {type: 'title', title: [...]}.
  const runs = record.title ?? record.rich_text;
  if (Array.isArray(runs)) return elementText(runs);
  return Object.keys(record).length === 0 ? '' : JSON.stringify(record);
}

function plainText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === null || value === undefined) return '';
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '' : value.toISOString();
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
