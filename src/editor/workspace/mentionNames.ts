import { BlockService } from '../../data/blocks/BlockService';
import { MentionService } from '../../data/comments/MentionService';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { extractTitleFromProperties } from '../../shared/titles';
import type { PageEditor } from '../page/pageEditor';

const isSpan = (child: RichTextSpan | EditorBlock): child is RichTextSpan => typeof child.text === 'string';

/** Replaces the texts of links to pages, by the page's id and the old text. */
function renameLinks(block: EditorBlock, texts: ReadonlyMap<string, string>): EditorBlock {
  if (!Array.isArray(block.children)) return block;
  const children = block.children.map((child) => {
    if (!isSpan(child)) return renameLinks(child, texts);
    const text = texts.get(`${child.page_id} ${child.text}`);
    return text ? { ...child, text } : child;
  });
  return children.some((child, index) => child !== block.children?.[index]) ? { ...block, children } : block;
}

/**
 * Shows mentioned pages by the names that they have by now, unless somebody has rewritten the mention. The names are
 * stored with the next edit: opening a page must not count as one. True when there are new ones.
 */
export async function showCurrentNames(pageId: string, editor: PageEditor): Promise<boolean> {
  const mentions = (await MentionService.readMentionsOnPage(pageId)).filter(
    ({ mention_type }) => mention_type === 'page',
  );
  const pages = await BlockService.findBlocks([...new Set(mentions.flatMap(({ target_id }) => target_id ?? []))]);
  const names = new Map(pages.map(({ id, properties }) => [id, extractTitleFromProperties(properties)]));
  const texts = new Map(
    mentions.flatMap(({ target_id, display_text }) => {
      const name = names.get(target_id ?? '');
      return name && name !== display_text ? [[`${target_id} @${display_text}`, `@${name}`]] : [];
    }),
  );
  const renamed = editor.blocks.map((block) => renameLinks(block, texts));
  if (renamed.every((block, index) => block === editor.blocks[index])) return false;
  editor.mergeRemote(renamed);
  return true;
}
