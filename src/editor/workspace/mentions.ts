import { BackendClient } from '../../core/backend/BackendClient';
import { BacklinkService } from '../../data/comments/BacklinkService';
import { mentionedPages, recordCopiedMentions, writtenNames } from '../../data/comments/copiedMentions';
import { type MentionRecord, MentionService, type MentionTarget } from '../../data/comments/MentionService';
import { onPageSaved } from '../../data/live/savedPages';
import type { PageDocument } from '../../data/pages/pageDocument';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { runSerially } from '../../shared/runSerially';
import { isWrittenWith } from '../../shared/writtenMention';
import type { MentionItem } from '../page/blockOperations';
import type { EditorContextValue } from '../page/EditorContext';
import type { PageEditor } from '../page/pageEditor';

/** An update that does not know of a mention that is being recorded would record it again. */
const inOrder = <Result>(pageId: string, change: () => Promise<Result>) => runSerially(`mentions ${pageId}`, change);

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
    const target = item.type === 'date' ? { target_date: item.id } : { target_id: item.id };
    const mention = { source_block_id: blockId, source_page_id: pageId, mention_type: item.type, ...target };
    await inOrder(pageId, () => MentionService.createMention({ ...mention, display_text: item.title }));
    BacklinkService.invalidateCache(item.id);
  } catch {
    editor.notify('error', `Could not link the mention of "${item.title}". Check your connection and add it again.`);
  }
}

/** Brings the records of a page's mentions in line with its text, as splitting and merging move text between blocks. */
async function updateMentions(pageId: string, { blocks }: PageEditor, isClosing: boolean): Promise<void> {
  // Signing out closes the page as well.
  if (!(await BackendClient.auth.getSession()).data.session) return;
  const mentions = await MentionService.readMentionsOnPage(pageId).catch(() => null);
  if (!mentions) return;
  const text = blocks.map(getBlockPlainText).join('\n');
  // When undo brings back text, the pages that it names are found again, but no people and days.
  const names = writtenNames(blocks);
  const isGone = ({ display_text, mention_type, target_id }: MentionRecord) => {
    if (!display_text || !(isClosing || mention_type === 'page')) return false;
    const written = names.get(target_id ?? '');
    // A later name can begin with the recorded one.
    return written ? !written.some((name) => isWrittenWith(name, display_text)) : !text.includes(display_text);
  };
  for (const { id, target_id } of mentions.filter(isGone)) {
    // The service has logged a failure, and the next closing tries again.
    await MentionService.deleteMention(id).catch(() => {});
    if (target_id) BacklinkService.invalidateCache(target_id);
  }
  const kept = mentions.filter((mention) => !isGone(mention));
  await recordCopiedMentions(pageId, blocks, kept);
}

interface ShownNames {
  /** By page: those that the text has had since it was opened. */
  names: Map<string, string[]>;
  /** How often the text had been edited when it last got new ones. */
  editsBefore: number;
}

const shownNames = new WeakMap<PageDocument, ShownNames>();

/**
 * Updates the records after each save that changed which pages are mentioned, and when an edited page closes. Mentions
 * follow the names of their pages.
 */
export function followMentions(editor: PageEditor): () => void {
  const { document } = editor;
  const { pageId, queue, edits } = document;
  const update = (isClosing: boolean) => void inOrder(pageId, () => updateMentions(pageId, editor, isClosing));
  let recorded: string | null = mentionedPages(editor.blocks);
  const shown = shownNames.get(document) ?? { names: new Map(), editsBefore: -1 };
  shownNames.set(document, shown);
  /** Until then the stored text holds earlier names, and only the records tell that they are names of these pages. */
  const savesNewNames = () => document.textEdits > shown.editsBefore;
  const showNames = async () => {
    if (!mentionedPages(editor.blocks)) return;
    try {
      const { showCurrentNames } = await import('./mentionNames');
      if (!(await inOrder(pageId, () => showCurrentNames(editor, shown.names)))) return;
      recorded = null;
      shown.editsBefore = document.textEdits;
      // A save that is on its way may take the new names along.
      if (!document.isSaved) document.saveText();
    } catch {
      // Without the current names, the mentions read as they were written.
    }
  };
  void showNames();
  const titles = new Map<string, string>();
  const stops = [
    onPageSaved(({ id, title }) => {
      if (titles.get(id) === title) return;
      titles.set(id, title);
      if (mentionedPages(editor.blocks).includes(id)) void showNames();
    }, showNames),
    queue.subscribe(() => {
      if (!document.isSaved) return;
      if (!savesNewNames()) {
        // After an edit of the title alone, the text follows with the new names, and then the records.
        if (document.edits > edits) document.saveText();
        return;
      }
      const mentioned = mentionedPages(editor.blocks);
      if (mentioned !== recorded) update(false);
      recorded = mentioned;
    }),
  ];
  return () => {
    for (const stop of stops) stop();
    if (document.edits > edits && savesNewNames()) update(true);
  };
}
