import { Editor, Node, type Point, Range } from 'slate';
import type { ReactEditor } from 'slate-react';
import { isTextSpan } from '../../shared/blocks/blocks';
import { normalizeColorToken } from '../../shared/contentColors';
import { isPlainRecord } from '../../shared/json';
import type { RichTextSpan } from '../../shared/records';
import { linkifyRichText } from '../../shared/textLinks';
import type { PastedData } from '../model/pastedText';

/** The editor's document: one line whose leaves are the block's spans. */
export interface RichTextLine {
  type: 'rich-text-line';
  children: RichTextSpan[];
}

declare module 'slate' {
  interface CustomTypes {
    Editor: ReactEditor;
    Element: RichTextLine;
    Text: RichTextSpan;
  }
}

function normalizeRichTextLeaf(span: unknown): RichTextSpan {
  if (!isPlainRecord(span) || typeof span.text !== 'string') return { text: '' };
  const { textColor, ...rest } = span;
  const color = normalizeColorToken(textColor);
  return { ...rest, text: span.text, ...(color && { textColor: color }) };
}

export function richTextValueFromSpans(spans: unknown): RichTextLine[] {
  const linked: unknown = linkifyRichText(spans);
  const leaves = Array.isArray(linked) ? linked.map(normalizeRichTextLeaf) : [];
  return [{ type: 'rich-text-line', children: leaves.length > 0 ? leaves : [{ text: '' }] }];
}

const MARKS = ['bold', 'italic', 'underline', 'strikethrough', 'code', 'textColor', 'href', 'page_id'] as const;

/** Text copied in the editor of a block, with its marks; null for what comes from anywhere else. */
export function copiedSpans(data: PastedData): RichTextSpan[] | null {
  const fragment = data.getData('application/x-slate-fragment');
  if (fragment === '') return null;
  try {
    const lines: unknown = JSON.parse(decodeURIComponent(atob(fragment)));
    const line: unknown = Array.isArray(lines) && lines.length === 1 ? lines[0] : null;
    if (!isPlainRecord(line) || line.type !== 'rich-text-line' || !Array.isArray(line.children)) return null;
    return line.children.filter(isTextSpan).map((span) => {
      const marks = MARKS.filter((mark) => span[mark]).map((mark) => [mark, span[mark]]);
      return normalizeRichTextLeaf({ text: span.text, ...Object.fromEntries(marks) });
    });
  } catch {
    return null;
  }
}

/** A second line, as a foreign paste may leave one, comes back as a line break within the text. */
export function spansFromRichTextValue(value: readonly Node[]): RichTextSpan[] {
  const spans = value.flatMap((line, index) => [
    ...(index > 0 ? [{ text: '\n' }] : []),
    ...Array.from(Node.texts(line), ([leaf]) => normalizeRichTextLeaf(leaf)),
  ]);
  return spans.length > 0 ? spans : [{ text: '' }];
}

export function richTextOf(editor: Editor): string {
  return editor.children.map((line) => Node.string(line)).join('\n');
}

/** How many characters stand before a point. */
export function pointToTextOffset(editor: Editor, point: Point): number {
  let offset = 0;
  for (const [leaf, path] of Node.texts(editor)) {
    const [line = 0] = path;
    if (line === point.path[0] && path[1] === point.path[1]) {
      return offset + line + Math.min(point.offset, leaf.text.length);
    }
    offset += leaf.text.length;
  }
  return offset;
}

/** The point after so many characters, the text's end at most. Between two leaves it is the end of the one before. */
export function textOffsetToPoint(editor: Editor, offset: number, leafBetween: 'before' | 'next' = 'before'): Point {
  let left = Math.max(0, Math.floor(offset));
  let currentLine = 0;
  for (const [leaf, path] of Node.texts(editor)) {
    const [line = 0] = path;
    left -= line - currentLine;
    currentLine = line;
    const isHere = leafBetween === 'before' ? left <= leaf.text.length : left < leaf.text.length;
    if (isHere) return { path, offset: Math.max(0, left) };
    left -= leaf.text.length;
  }
  return Editor.end(editor, []);
}

export function selectedTextOffsets(editor: Editor): { start: number; end: number } | null {
  if (!editor.selection) return null;
  const [first, last] = Range.edges(editor.selection);
  return { start: pointToTextOffset(editor, first), end: pointToTextOffset(editor, last) };
}

/** The caret's offset: where the selection began. */
export function getCaretTextOffset(editor: Editor): number {
  return editor.selection ? pointToTextOffset(editor, editor.selection.anchor) : 0;
}

/** The selection from one offset to another. What is typed over it takes its marks, and not those of the text before. */
export function rangeBetween(editor: Editor, anchor: number, focus: number): Range {
  const pointAt = (offset: number, other: number) =>
    textOffsetToPoint(editor, offset, offset < other ? 'next' : undefined);
  return { anchor: pointAt(anchor, focus), focus: pointAt(focus, anchor) };
}
