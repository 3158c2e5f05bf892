import { isPlainRecord } from './json';
import type { EditorBlock, RichTextSpan } from './records';
import { isWrittenWith } from './writtenMention';

const isSpan = (child: unknown): child is RichTextSpan => isPlainRecord(child) && typeof child.text === 'string';

/** A mention under the page's current name. `known` are names that it may have been written with; others were typed. */
export function renameMention(text: string, name: string, known: readonly string[]): string {
  const written = text.slice(1);
  const used = [name, ...known]
    .filter((known) => isWrittenWith(written, known))
    .reduce((longest, known) => (known.length > longest.length ? known : longest), '');
  return used ? `@${name}${written.slice(used.length)}` : text;
}

/** A page that others mention: its current name, and the names that its mentions are recorded with. */
export interface MentionedPage {
  name: string;
  known: readonly string[];
}

/** A block with its mentions under the current names of their pages; the same object when none has a new one. */
export function renameMentions(block: EditorBlock, pages: ReadonlyMap<string, MentionedPage>): EditorBlock {
  if (!Array.isArray(block.children)) return block;
  const children = block.children.map((child, index, all) => {
    if (!isSpan(child)) return isPlainRecord(child) ? renameMentions(child, pages) : child;
    const next = all[index + 1];
    // Half of the name is bold.
    const isPart = isSpan(next) && next.page_id === child.page_id && next.href !== undefined;
    const page = child.page_id && child.text.startsWith('@') && !isPart ? pages.get(child.page_id) : undefined;
    const text = page ? renameMention(child.text, page.name, page.known) : child.text;
    return text === child.text ? child : { ...child, text };
  });
  return children.some((child, index) => child !== block.children?.[index]) ? { ...block, children } : block;
}
