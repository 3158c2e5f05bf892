import { BlockService } from '../../data/blocks/BlockService';
import { isWrittenWith, mentionedPages } from '../../data/comments/copiedMentions';
import { MentionService } from '../../data/comments/MentionService';
import type { PageText } from '../../data/pages/pageText';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { extractTitleFromProperties } from '../../shared/titles';
import type { PageEditor } from '../page/pageEditor';

const isSpan = (child: RichTextSpan | EditorBlock): child is RichTextSpan => typeof child.text === 'string';

/** A mention under the page's current name. `known` are names that it may have been written with; others were typed. */
export function renameMention(text: string, name: string, known: readonly string[]): string {
  const written = text.slice(1);
  const used = [name, ...known]
    .filter((known) => isWrittenWith(written, known))
    .reduce((longest, known) => (known.length > longest.length ? known : longest), '');
  return used ? `@${name}${written.slice(used.length)}` : text;
}

type Rename = (pageId: string, text: string) => string;

function renameLinks(block: EditorBlock, rename: Rename): EditorBlock {
  if (!Array.isArray(block.children)) return block;
  const children = block.children.map((child, index, all) => {
    if (!isSpan(child)) return renameLinks(child, rename);
    const next = all[index + 1];
    // Half of the name is bold.
    const isPart = next && isSpan(next) && next.page_id === child.page_id && next.href !== undefined;
    if (!child.page_id || !child.text.startsWith('@') || isPart) return child;
    const text = rename(child.page_id, child.text);
    return text === child.text ? child : { ...child, text };
  });
  return children.some((child, index) => child !== block.children?.[index]) ? { ...block, children } : block;
}

/**
 * Shows mentioned pages by the names that they have by now. The names are stored with the next edit: neither opening a
 * page nor the renaming of another one must count as one. True when there are new ones.
 */
export async function showCurrentNames(pageId: string, editor: PageEditor, text?: PageText): Promise<boolean> {
  const mentions = await MentionService.readMentionsOnPage(pageId);
  const pages = await BlockService.findBlocks(mentionedPages(editor.blocks).split(','));
  const names = new Map(pages.map(({ id, properties }) => [id, extractTitleFromProperties(properties)]));
  const rename: Rename = (target, text) => {
    const name = names.get(target);
    const known = mentions.flatMap(({ target_id, display_text }) => (target_id === target && display_text) || []);
    return name ? renameMention(text, name, known) : text;
  };
  const adapt = (block: EditorBlock) => renameLinks(block, rename);
  text?.showAdapted(adapt);
  const renamed = editor.blocks.map(adapt);
  if (renamed.every((block, index) => block === editor.blocks[index])) return false;
  editor.mergeRemote(renamed);
  return true;
}
