import { isPlainRecord } from '../../shared/json';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { BacklinkService } from './BacklinkService';
import { type MentionRecord, MentionService, type NewMention } from './MentionService';

const isSpan = (child: RichTextSpan | EditorBlock): child is RichTextSpan => typeof child.text === 'string';

/** The pages that a block names with "@", as the editor writes them: links to them that begin with that sign. */
function findMentions(pageId: string, { id, children }: EditorBlock): NewMention[] {
  return (Array.isArray(children) ? children : []).filter(isPlainRecord).flatMap((child) => {
    if (!isSpan(child)) return findMentions(pageId, child);
    if (!child.page_id || !child.text.startsWith('@')) return [];
    const name = child.text.slice(1);
    return [
      {
        source_block_id: id,
        source_page_id: pageId,
        mention_type: 'page',
        target_id: child.page_id,
        display_text: name,
      },
    ];
  });
}

/** The names that each mentioned page is written with. */
export function writtenNames(blocks: readonly EditorBlock[]): Map<string, string[]> {
  const names = new Map<string, string[]>();
  for (const { target_id, display_text } of blocks.flatMap((block) => findMentions('', block))) {
    if (target_id) names.set(target_id, [...(names.get(target_id) ?? []), display_text ?? '']);
  }
  return names;
}

/** One text for the pages that these blocks mention, to be compared. */
export const mentionedPages = (blocks: readonly EditorBlock[]): string =>
  [...new Set(blocks.flatMap((block) => findMentions('', block)).map(({ target_id }) => target_id))].sort().join();

/** Records the mentions that came into a page with copied text, so that the pages they name show them as backlinks. */
export async function recordCopiedMentions(
  pageId: string,
  blocks: readonly EditorBlock[],
  recorded?: readonly MentionRecord[],
): Promise<void> {
  const earlier = recorded ?? (await MentionService.getMentionsOnPage(pageId));
  const known = new Set(earlier.map(({ target_id }) => target_id));
  for (const mention of blocks.flatMap((block) => findMentions(pageId, block))) {
    const targetId = mention.target_id ?? '';
    if (known.has(targetId)) continue;
    known.add(targetId);
    // The service has logged a failure, and the next closing of the page tries again.
    await MentionService.createMention(mention).catch(() => {});
    BacklinkService.invalidateCache(targetId);
  }
}
