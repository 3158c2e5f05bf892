/*
 * Supplies the page editor with the blocks, menus and commands that live in other areas, gathered
 * in pageSlots. Most entries just pass props on to a component. The exception is creating a
 * database, which puts the block in place at once, catches typing while the database is being
 * stored, and then either opens it or lets the person write on below it.
 */
import { AppPart } from '../../core/app/AppPart';
import { watchScreen } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import { catchTyping, isCatchingTyping } from '../../kit/hand/typedAhead';
import { OverlayPart } from '../../kit/OverlayPart';
import { createBlockOfType, getNestedBlocks } from '../../shared/blocks/blocks';
import { editSiblings } from '../../shared/blocks/blockTree';
import { buildPagePath } from '../../shared/pagePaths';
import { AI_COMMANDS } from '../ai/AiReviewPanel';
import type { SlotBlockType } from '../blocks/renderBlock';
import { MEDIA_BLOCKS } from '../media/mediaBlocks';
import { mentionPopup } from '../menus/menuParts';
import type { PageAction } from '../model/slashCommands';
import type { EditorContextValue, PageCommand } from '../page/EditorContext';
import type { PageSlots } from '../page/notionPageProps';
import { PageLinkBlock } from '../pageLinks/PageLinkBlock';
import { EmptyPageHelper } from '../templates/EmptyPageHelper';
import { openPageTemplates } from '../templates/PageTemplates';
import { LinkedDatabaseBlock } from './LinkedDatabaseBlock';
import { recordMention, writtenMention } from './mentions';
import { PageDatabase } from './PageDatabase';
import { PageSyncedBlock } from './PageSyncedBlock';
import { PageTop } from './PageTop';

/** Nobody waits longer for a new database than this with nothing to write in. */
const PATIENCE_MS = 8000;

/** Puts a new database in a block's place and opens it once it is stored, unless the person has gone on writing. */
async function createDatabasePage(blockId: string | null, { editor, operations }: EditorContextValue): Promise<void> {
  if (!blockId || !editor.mayEdit()) return;
  const database = createBlockOfType('database');
  const isStored = editor.prepareDatabase(database.id);
  // The new block takes the old one's place, and blocks nested in the old one move up to follow it
  // as siblings, so they are not lost with their parent.
  editor.change(
    editSiblings(editor.blocks, blockId, (siblings) =>
      siblings.flatMap((block) => (block.id === blockId ? [database, ...getNestedBlocks(block)] : block)),
    ),
  );
  const hasLeft = watchScreen();
  /** What was typed for the database stands below it. */
  const writeBelow = (text: string) => operations.addLine(text, database.id);
  const release = catchTyping(database.id, { onLeft: writeBelow });
  // True while typing is still being caught and the person is on the same screen. Both are asked
  // afresh at each call, as either can change during the wait.
  const isWaiting = () => isCatchingTyping(database.id) && !hasLeft();
  const goOn = () => {
    // Read before release(), so that it tells how things stood before the catching was ended.
    const wasWaiting = isWaiting();
    const text = release();
    // Someone who has gone elsewhere without typing gets no empty line. Text caught from them is
    // still written below the database, but the focus stays where it is. Someone still waiting
    // gets a paragraph even without text, and the cursor at its end.
    if (!wasWaiting && text === '') return;
    const paragraphId = writeBelow(text);
    if (wasWaiting) editor.focusBlock(paragraphId, 'end');
  };
  // Offline, the wait is cut to 0, so writing goes on almost at once instead of after 8 seconds.
  const patience = setTimeout(goOn, navigator.onLine ? PATIENCE_MS : 0);
  await isStored;
  clearTimeout(patience);
  // The block may have been removed during the wait, and then there is no database to open from
  // here. If the timer has already fired, this is the second call of goOn, which adds nothing when
  // nobody is waiting and no text is left.
  if (isWaiting() && editor.hasBlock(database.id)) navigateInApp(buildPagePath(database.id));
  else goOn();
}

/** Everything that other areas draw and do inside a page. */
export const pageSlots: PageSlots = {
  renderTop: (chrome) => <PageTop chrome={chrome} />,
  commands: {
    ...AI_COMMANDS,
    template_gallery: (_blockId, { editor }) => openPageTemplates(editor),
    // The command returns at once, and the creation runs on by itself.
    create_page: (blockId, context) => void createDatabasePage(blockId, context),
  } satisfies Record<PageAction, PageCommand>,
  renderDatabase: (props) => <PageDatabase {...props} />,
  // Each chosen target passes through writtenMention first, so a day enters the text as its date
  // rather than as a word like "Tomorrow".
  renderMentionMenu: ({ onSelect, ...props }) => (
    <OverlayPart>
      <AppPart part={mentionPopup} props={{ ...props, onSelect: (target) => onSelect(writtenMention(target)) }} />
    </OverlayPart>
  ),
  onMention: recordMention,
  renderStarter: (chrome) => <EmptyPageHelper chrome={chrome} />,
  renderBlock: {
    ...MEDIA_BLOCKS,
    database_embed: LinkedDatabaseBlock,
    page_link: PageLinkBlock,
    bookmark: PageLinkBlock,
    link_preview: PageLinkBlock,
    synced_block: PageSyncedBlock,
  } satisfies Record<SlotBlockType, unknown>,
};
