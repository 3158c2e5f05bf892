import { BacklinkService } from '../../data/comments/BacklinkService';
import { recordCopiedMentions } from '../../data/comments/copiedMentions';
import { type MentionRecord, MentionService, type MentionTarget } from '../../data/comments/MentionService';
import type { EditorBlock } from '../../shared/records';
import { getBlockPlainText } from '../model/plainText';
import type { MentionItem } from '../page/blockOperations';
import type { EditorContextValue } from '../page/EditorContext';

/** A day is written with its date: read later, "Tomorrow" would mean another one. */
export const writtenMention = ({ type, title, subtitle, ...item }: MentionTarget): MentionItem => ({
  ...item,
  type,
  title: (type === 'date' && subtitle) || title,
});

/** Records a chosen mention, so that the page it names shows a backlink. */
export async function recordMention(blockId: string, item: MentionItem, { page, editor }: EditorContextValue) {
  const pageId = page()?.id;
  if (!pageId) return;
  try {
    await MentionService.createMention({
      source_block_id: blockId,
      source_page_id: pageId,
      mention_type: item.type,
      display_text: item.title,
      ...(item.type === 'date' ? { target_date: item.id } : { target_id: item.id }),
    });
    BacklinkService.invalidateCache(item.id);
  } catch {
    editor.notify(
      'error',
      `The mention of "${item.title}" could not be linked. Check your connection and add it again.`,
    );
  }
}

/**
 * Brings the records of a page's mentions in line with its text. Call it when an edited page closes: until then, undo can
 * bring removed text back. The whole page is searched, because splitting and merging move text between blocks.
 */
export async function updateMentions(pageId: string, blocks: readonly EditorBlock[]): Promise<void> {
  const mentions = await MentionService.readMentionsOnPage(pageId).catch(() => null);
  if (!mentions) return;
  const text = blocks.map(getBlockPlainText).join('\n');
  const isGone = ({ display_text }: MentionRecord) => Boolean(display_text) && !text.includes(display_text ?? '');
  for (const { id, target_id } of mentions.filter(isGone)) {
    // The service has logged a failure, and the next closing tries again.
    await MentionService.deleteMention(id).catch(() => {});
    if (target_id) BacklinkService.invalidateCache(target_id);
  }
  const kept = mentions.filter((mention) => !isGone(mention));
  await recordCopiedMentions(pageId, blocks, kept);
}
