import { normalizeBlockContent, normalizeBlockType } from '../blockContent';
import { generateUuid } from '../ids';
import { asRecord, isPlainRecord } from '../json';
import type { EditorBlock, PageRecord } from '../records';
import { runsToText, runText } from '../textRuns';
import { type BlockChild, createBlockOfType, getNestedBlocks, isBlockLike, isTextSpan } from './blocks';
import { normalizeColumns } from './columns';

/** Some writers keep the text of a block like that of a title: {text: {content: "a"}, plain_text: "a"}. */
function prepareChild(child: BlockChild, seen: Set<string>): BlockChild {
  if (isBlockLike(child)) return prepareBlock(child, seen);
  const text = isTextSpan(child) ? '' : runText(child);
  if (text === '') return child;
  const { type: _type, plain_text: _copy, ...marks } = asRecord(child);
  return { ...marks, text };
}

/** A stored block as the editor works with it: one name for each type, no id twice, no stale copy of its text. */
function prepareBlock(entry: EditorBlock, seen: Set<string>): EditorBlock {
  const id = seen.has(entry.id) ? generateUuid() : entry.id;
  seen.add(id);
  const type = normalizeBlockType(entry.type);
  const hasStaleText = isPlainRecord(entry.properties) && 'children' in entry.properties && !!entry.children;
  const hasOthers =
    Array.isArray(entry.children) && entry.children.some((child) => isBlockLike(child) || !isTextSpan(child));
  // Older and imported to-dos and toggles keep their text in the title or the summary alone.
  const isTitled = (type === 'to_do' || type === 'toggle') && (entry.children ?? []).every(isBlockLike);
  if (id === entry.id && type === entry.type && !hasStaleText && !hasOthers && !isTitled) {
    return normalizeColumns(entry);
  }
  const { children: _stale, ...properties } = asRecord(entry.properties);
  return normalizeColumns({
    ...entry,
    id,
    type,
    ...(hasStaleText && { properties }),
    ...((isTitled || hasOthers) && {
      children: [
        ...(isTitled ? [{ text: entry.summary || runsToText(properties.title) }] : []),
        ...(entry.children ?? []).map((child) => prepareChild(child, seen)),
      ],
    }),
  });
}

/** Any stored or received block list in the editor's form. */
export function prepareBlocks(content: unknown): EditorBlock[] {
  const seen = new Set<string>();
  return normalizeBlockContent(content, { recoverImages: false }).flatMap((entry: unknown) => {
    if (isBlockLike(entry)) return [prepareBlock(entry, seen)];
    // A bare text between the blocks is a paragraph that some writer left without a frame.
    return typeof entry === 'string' && entry !== ''
      ? [{ ...createBlockOfType('paragraph'), children: [{ text: entry }] }]
      : [];
  });
}

/** The blocks that the editor shows for a page: never none. A database page is one block, the page itself. */
export function blocksOfPage(page: PageRecord): EditorBlock[] {
  if (page.type === 'database') {
    return [
      {
        id: page.id,
        type: 'database',
        properties: asRecord(page.properties),
        children: [],
      },
    ];
  }
  const content: unknown = page.content || asRecord(page.properties).content;
  const blocks = prepareBlocks(content);
  return blocks.length > 0 ? blocks : [createBlockOfType('paragraph')];
}

/** What stands in place of a page's first block once lines are written at its top: only an empty line is written over. */
export function writeLinesAbove(first: EditorBlock, lines: readonly string[]): EditorBlock[] {
  const isEmpty = isBlankPage([first]);
  const written = lines.map((text, at) => ({
    ...(at === 0 && isEmpty ? first : createBlockOfType('paragraph')),
    children: [{ text }],
  }));
  return isEmpty ? written : [...written, first];
}

/** Nothing but one paragraph without text, and with no blocks in it. */
export const isBlankPage = ([first, ...others]: readonly EditorBlock[]): boolean =>
  first?.type === 'paragraph' &&
  others.length === 0 &&
  getNestedBlocks(first).length === 0 &&
  runsToText(first.children).trim() === '';
