import { BlockService } from '../../data/blocks/BlockService';
import { mentionedPages } from '../../data/comments/copiedMentions';
import { MentionService } from '../../data/comments/MentionService';
import { renameMentions } from '../../shared/mentionNames';
import type { EditorBlock } from '../../shared/records';
import { extractTitleFromProperties } from '../../shared/titles';
import type { PageEditor } from '../page/pageEditor';

/**
 * Shows mentioned pages by the names that they have by now. The names are stored with the next edit: neither opening a
 * page nor the renaming of another one must count as one. True when there are new ones. `shown` keeps those that the text
 * has had since it was opened, as the records don't know them.
 */
export async function showCurrentNames(editor: PageEditor, shown: Map<string, string[]>): Promise<boolean> {
  const mentions = await MentionService.readMentionsOnPage(editor.document.pageId);
  const found = await BlockService.findBlocks(mentionedPages(editor.blocks).split(','));
  const pages = new Map(
    found.map(({ id, properties }) => {
      const known = mentions.flatMap(({ target_id, display_text }) => (target_id === id && display_text) || []);
      const name = extractTitleFromProperties(properties);
      const earlier = shown.get(id) ?? [];
      shown.set(id, [...earlier, name]);
      return [id, { name, known: [...known, ...earlier] }];
    }),
  );
  const adapt = (block: EditorBlock) => renameMentions(block, pages);
  editor.document.text.showAdapted(adapt);
  const renamed = editor.blocks.map(adapt);
  if (renamed.every((block, index) => block === editor.blocks[index])) return false;
  editor.document.showText(renamed);
  return true;
}
