import { isSafeLink } from '../../../src/shared/blockBuilders';
import { isBareImageName, normalizeBlockType } from '../../../src/shared/blockContent';
import { getToggleContent, isBlockLike } from '../../../src/shared/blocks/blocks';
import { isBlockType, traitsOf } from '../../../src/shared/blocks/blockTypes';
import { codeMarkupToText, toggleMarkupToText } from '../../../src/shared/codeText';
import { asRecord, isPlainRecord, type JsonRecord } from '../../../src/shared/json';
import type { EditorBlock } from '../../../src/shared/records';
import { runText } from '../../../src/shared/textRuns';

/** What blocks show besides their text. All else is settings, ids and addresses of files. */
const SHOWN_FIELDS = ['title', 'caption', 'altText', 'description', 'summary', 'icon', 'emoji'];
/** Fields with a copy of a heading or a to-do, which is shown only when the block has no text of its own. */
const COPIES = ['title', 'summary'];
/** Pictures have them, too, and show none. */
const FILE_NAMES = ['name', 'fileName', 'sourceName'];
const IS_ADDRESS = /^(?:https?:|data:|\/)\S*$/i;

/** Somebody has typed it as a link. A picture, a file or a recording only lies there. */
const showsAddress = (type: string): boolean => type === 'embed' || (isBlockType(type) && !traitsOf(type).isMedia);

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [value]);
const holdsMore = (part: unknown): boolean =>
  isBlockLike(part) || [part, asRecord(part).children, asRecord(part).content].some(Array.isArray);
/** Titles in titles can be nested to any depth. */
const textOf = (part: unknown): string => (asRecord(part).title === undefined ? runText(part) : '');

/** The texts of one block, each by itself; what stands in it is added to `inner`. */
function textsOfBlock(block: JsonRecord, inner: unknown[]): string[] {
  const type = normalizeBlockType(String(block.type));
  const properties = asRecord(block.properties);
  const { text, plain_text, content, children } = block;
  const texts = [textOf({ text, plain_text })];
  const hasMarkup = type === 'toggle' && !Array.isArray(content);
  for (const parts of [children, properties.children, hasMarkup ? '' : content]) {
    // A line in several runs is one text, which ends where a block in it begins.
    let line = '';
    for (const part of listOf(parts)) {
      if (holdsMore(part)) {
        texts.push(line);
        line = '';
        inner.push(part);
      } else {
        const { href } = asRecord(part);
        line += textOf(part);
        if (typeof href === 'string' && isSafeLink(href)) texts.push(href);
      }
    }
    texts.push(type === 'code' ? codeMarkupToText(line) : line);
  }
  if (hasMarkup) texts.push(toggleMarkupToText(getToggleContent(block as EditorBlock)));
  if (properties.media) inner.push(properties.media);
  const hasText = [children, properties.children].flat().some((part) => isPlainRecord(part) && !isBlockLike(part));
  const isCopied = hasText && (type === 'toggle' || type === 'to_do');
  const fields = SHOWN_FIELDS.filter((field) => !isCopied || !COPIES.includes(field));
  for (const source of [block, properties]) {
    for (const field of type === 'image' ? fields : [...fields, ...FILE_NAMES])
      texts.push(listOf(source[field]).map(textOf).join('').replace(IS_ADDRESS, ''));
    if (showsAddress(type)) texts.push(textOf(source.url));
    for (const cells of [source.headers, source.rows])
      for (const cell of listOf(cells).flat()) texts.push(textOf(cell));
  }
  // Phones store the name of a shared picture as its text, which is not shown.
  return type === 'image' ? texts.filter((own) => !isBareImageName(own)) : texts;
}

/** What a reader sees of a page's text: each line, cell and name by itself. */
export function shownLines(content: unknown): string[] {
  const lines = new Set<string>();
  // No recursion: a page's stored text may be nested to any depth.
  for (const blocks = [content]; blocks.length > 0; ) {
    const block = blocks.pop();
    if (isPlainRecord(block)) for (const text of textsOfBlock(block, blocks)) lines.add(text);
    else if (Array.isArray(block)) for (const entry of block) blocks.push(entry);
    else if (typeof block === 'string') lines.add(block);
  }
  lines.delete('');
  return [...lines];
}
