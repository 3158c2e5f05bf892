import { writerHere } from '../../core/accountCaches';
import { currentPath } from '../../core/app/historyNavigation';
import type { NamedChange } from '../../core/backend/changeNames';
import { navigateInApp } from '../../core/links/openLink';
import { momentNow } from '../../data/autosave/editOrigins';
import { onLeave, saveAsWriter } from '../../data/autosave/leaveGuard';
import type { Recall } from '../../data/autosave/recall';
import { makeOnce, saveWhenReachable } from '../../data/autosave/reconnect';
import { recordCopiedMentions } from '../../data/comments/copiedMentions';
import { expectNewPage, findDocument, onOpenPageChange } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { openDocument } from '../../data/pages/pageDocument';
import { toPageSummary } from '../../data/pages/pageSummary';
import { TalvoDocsHomeService } from '../../data/pages/TalvoDocsHomeService';
import { catchTitle, openInTitle, saveTyped, splitTyped } from '../../data/pages/typedTitle';
import { isTouchFirst } from '../../kit/hand/keys';
import { holdsTypedAhead, keepCatchingTyping, readTypedAhead } from '../../kit/hand/typedAhead';
import { createBlockOfType } from '../../shared/blocks/blocks';
import { writeLinesAbove } from '../../shared/blocks/pageBlocks';
import { errorText } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import type { JsonRecord, PageRecord } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import { HOME_DATABASE_REFUSAL, isHomeDatabase } from './homeDatabase';
import { buildDuplicatePagePayload, parsePageContent } from './pageCopy';
import { asFavorite, getLastOpenedAt, isPageFavorite, markPageOpenedLocally } from './pageMarks';
import {
  collectDescendantIds,
  computeReorderPosition,
  insertByPosition,
  isDescendantOrSelf,
  type PageMoveAction,
  type PagePlace,
  resolvePageMove,
  toPatch,
} from './pageOrder';
import { findPage, pageStore, setPages, setSelectedPage, upsertPageInList } from './pageStore';
import { buildPageTree, listTreePages, sectionOf } from './pageTree';
import { normalizePage, receivePages, withOpenFields } from './receivedPages';
import { holdPatch, type PagePatch, valuesOf, withPatch, withUnsavedChanges } from './unsavedChanges';
import { notify, notifyWhileSlow } from './workspaceNotices';
import { postponeRefreshes, refreshWorkspace } from './workspaceSync';

/** Workspace reloads wait this long after an edit or a move, so that neither is reverted and typing stays smooth. */
const TYPING_PAUSE_MS = 3000;
const MOVE_PAUSE_MS = 2500;

const titleOf = (page: PageRecord | null) => extractTitle(page) || 'Untitled';

/** Who opens a page without a name mostly names it at once. Call it directly from the press: the next key follows soon. */
export function expectName(pageId: string): void {
  const page = findPage(pageId);
  const isUnnamed = page !== null && isUntitledTitle(extractTitle(page));
  const mayBeTyped = isUnnamed && buildPagePath(pageId) !== currentPath() && !isTouchFirst();
  if (mayBeTyped && !keepCatchingTyping(pageId)) catchTitle(pageId, notify);
}

/** Navigates to a page's address; the workspace screen follows it. */
export function openPage(pageId: string): void {
  expectName(pageId);
  navigateInApp(buildPagePath(pageId));
}

/** The page whose opening is already recorded: its screen selects it again with every copy that it loads. */
let openedId: string | null = null;

/** Shows the list's copy of a page until its screen has loaded it in full; null when no page is open. */
export function showListedPage(pageId: string | null): void {
  if (pageStore.getState().selectedPage?.id === pageId) return;
  openedId = null;
  setSelectedPage(findPage(pageId));
}

/** Makes a page the open one. */
export function handlePageSelect(page: PageRecord | null | undefined): void {
  if (!page?.id) {
    openedId = null;
    setSelectedPage(null);
    return;
  }
  const openedAt = new Date().toISOString();
  const isOpening = openedId !== page.id;
  const held = findPage(page.id);
  const chosen = withUnsavedChanges(normalizePage(page));
  const lastOpenedAt = held ? new Date(getLastOpenedAt(held)).toISOString() : null;
  setSelectedPage(markPageOpenedLocally(chosen, isOpening ? openedAt : lastOpenedAt));

  if (!isOpening) return;
  openedId = page.id;
  void PageService.markPageOpened(page.id, openedAt);
}

/** The list shows open pages as they are edited, until the returned function is called. */
export const connectOpenPages = (): (() => void) =>
  onOpenPageChange(({ id }) => {
    // A row that is open beside a page is not listed, unless it is a favorite.
    const listed = findPage(id);
    if (!listed) return;
    if (!findDocument(id)?.isSaved) postponeRefreshes(TYPING_PAUSE_MS);
    upsertPageInList(withOpenFields(listed));
  });

/**
 * Shows a change of a page wherever it stands, for as long as it is being saved. Then the server's page shows, or the old
 * values when that fails. Changes of one page are sent in their order, so that the last one wins.
 */
export async function changePage(
  pageId: string,
  patch: PagePatch,
  save: (change: NamedChange) => Promise<PageRecord>,
  recall?: Recall,
): Promise<void> {
  const madeAt = momentNow();
  const saving = saveAsWriter(() => runSerially(`page ${pageId}`, () => makeOnce(save, { recall, madeAt })));
  const page = findPage(pageId) ?? findDocument(pageId)?.page;
  if (!page) return void (await saving);
  const release = holdPatch(page, patch);
  const show = (fields: PagePatch, until?: Promise<unknown>) => {
    const change = (copy: PageRecord) => withUnsavedChanges(withPatch(copy, fields));
    const listed = findPage(pageId);
    if (listed) upsertPageInList(change(listed));
    findDocument(pageId)?.show(change, until);
  };
  show(patch, saving);
  try {
    const saved = release(toPageSummary(await saving));
    findDocument(pageId)?.receiveFields(saved);
    const { byId } = pageStore.getState();
    // Lists requested before that are stale for this page.
    const [listed] = byId.has(pageId) ? receivePages([], byId, [saved]) : [];
    if (listed) upsertPageInList(listed);
  } catch (error) {
    show(valuesOf(release(), patch));
    throw error;
  }
}

/** Adds a page that was created elsewhere, or merges its fields into the listed one. */
export function handleNewPage(page: PageRecord | null | undefined): void {
  if (!page?.id) return;
  const held = findPage(page.id);
  upsertPageInList(normalizePage(held ? { ...held, ...page } : page), { add: true });
}

/** What lies in a row of a database has no lasting place in the sidebar's trees: of the rows, only favorites have one. */
function isInPageTree(page: PageRecord): boolean {
  const pages = pageStore.getState().pages.filter((other) => other.type !== 'database_row' || isPageFavorite(other));
  const isListed = (section: string) => listTreePages(pages, section).some(({ id }) => id === page.id);
  return isListed(sectionOf(page)) || isListed('favorites');
}

/** Puts a link at the end of the text of the page that another one came into, if the sidebar has no place for that. */
async function linkFromParent(parent: PageRecord | null, page: PageRecord): Promise<void> {
  if (!parent || parent.type === 'database' || isInPageTree(page)) return;
  const { id, title } = page;
  const properties = { page_id: id, title, display_variant: 'simple' };
  const link = { id: generateUuid(), type: 'page_link', children: [], properties };
  try {
    await PageService.appendToPage(parent.id, [link]);
  } catch (error) {
    logger.error('Error linking a page from its parent:', error);
    notify(`The link to "${titleOf(page)}" could not be added to "${titleOf(parent)}".`);
  }
}

/** Adds a page that was made of a share, with a link where its parent is a row, which the sidebar does not list. */
export async function handleSharedPage(page: PageRecord): Promise<void> {
  handleNewPage(page);
  if (!page.parent_id || page.type !== 'page') return;
  try {
    await linkFromParent(findPage(page.parent_id) ?? (await PageService.getPage(page.parent_id)), page);
  } catch (error) {
    logger.error('Error reading the parent of a shared page:', error);
    notify(`The link to "${titleOf(page)}" could not be added to the page that holds it.`);
  }
}

/** Who is about to leave has no time to ask the server for the page's place. */
type FindFields = (isLeaving: boolean) => JsonRecord | Promise<JsonRecord>;

/**
 * Creates a page and adds it to the list. Without a connection it waits for one: the name may be typed already. Tells the
 * user when the server refuses the page, and returns null.
 */
async function createPage(create: () => Promise<PageRecord>): Promise<PageRecord | null> {
  try {
    const page = await saveWhenReachable(create);
    handleNewPage(page);
    return page;
  } catch (error) {
    logger.error('Error creating new page:', error);
    notify(errorText(error, 'Failed to create page. Please try again.'));
    return null;
  }
}

interface OpeningOptions {
  open?: (page: PageRecord) => void;
  place?: symbol;
}

/** Opens a page that is being made, in its title. Call it directly from the press. Rejects when it could not be made. */
export const openNewPage = (
  making: Promise<PageRecord | null>,
  { open = ({ id }) => openPage(id), place }: OpeningOptions = {},
): Promise<void> =>
  openInTitle({
    making,
    open,
    place,
    async name({ id }, typed) {
      await saveTyped(id, typed, notify);
      void refreshWorkspace();
    },
  });

/** Creates a page and opens it, keeping what is typed meanwhile. Call it directly from the click or key handler. */
export async function createAndOpenPage(
  findFields: FindFields,
  place = Symbol('new page'),
): Promise<PageRecord | null> {
  // One request id makes one page, however often it is sent.
  const request_id = generateUuid();
  const writer = writerHere() ?? '';
  const create = async (isLeaving: boolean, typed?: JsonRecord) =>
    PageService.createPage({ request_id, ...(await findFields(isLeaving)), ...typed }, { keepalive: isLeaving });
  let creation = createPage(() => create(false));
  // The page may have got the beginning of its name when the window was hidden.
  const stopNaming = onLeave(() => {
    const { title, lines } = splitTyped(readTypedAhead(place));
    if (title === '') return;
    const blank = createBlockOfType('paragraph');
    const written = writeLinesAbove(blank, lines);
    const content = lines.length > 0 && JSON.stringify(written);
    creation = createPage(() => create(true, { title, ...(content && { content }) })).then((page) => {
      // The window was only hidden: everything that was typed is written again.
      if (page && content) {
        const document = openDocument(page, writer);
        const others = document.blocks.filter(({ id }) => !written.some((block) => block.id === id));
        document.edit(others.length > 0 ? others : [blank]);
      }
      return page;
    });
  });
  const making = notifyWhileSlow('Creating your page...', creation).then(() => {
    stopNaming();
    return creation;
  });
  const open = (page: PageRecord) => {
    // The first save can then go out at once, also when the window is closed a moment later.
    expectNewPage(page);
    handlePageSelect(page);
    openPage(page.id);
  };
  await openNewPage(making, { open, place });
  return making;
}

interface NewPagePlace {
  parentId?: string | null;
  /** Left out, a page joins the teamspace of its parent. */
  teamspaceId?: string | null;
}

/** The latest page that was asked for in the sidebar. */
let latest: { above: string | null; place: symbol; page: Promise<PageRecord | null> } | null = null;

/**
 * Creates an empty page where the person asked for it and opens it. With no other place it joins the home database.
 * Asking twice makes no second one: the first still waits for its name.
 */
export function createSidebarPage({ parentId = null, teamspaceId }: NewPagePlace): Promise<PageRecord | null> {
  const above = parentId ?? teamspaceId ?? null;
  if (latest?.above === above && !holdsTypedAhead() && keepCatchingTyping(latest.place)) return latest.page;
  const parent = findPage(parentId);
  const team = teamspaceId === undefined ? (parent?.teamspace_id ?? null) : teamspaceId;
  const fields: JsonRecord = { title: 'New Page', type: 'page', parentId, teamspaceId: team };
  const isHome = parentId ? isHomeDatabase(parent) : !team;
  const place = Symbol('new page');
  const page = createAndOpenPage((isLeaving) => (isHome ? inHomeDatabase(fields, isLeaving) : fields), place);
  latest = { above, place, page };
  void page.then((created) => created && linkFromParent(parent, created));
  return page;
}

async function inHomeDatabase(fields: JsonRecord, isLeaving: boolean): Promise<JsonRecord> {
  const homeId = await TalvoDocsHomeService.resolveTalvoDocsHomeDatabaseId({ migrate: !isLeaving });
  if (!homeId) return fields;
  return { ...fields, type: 'database_row', database_id: homeId, parentId: homeId, from_default_template: true };
}

/** Puts a copy of a page, with its text, beside it. Rejects with the reason. */
export async function duplicatePage(pageId: string, suffix = ' copy'): Promise<PageRecord> {
  const copy = await makeOnce(async ({ name: request_id }) =>
    PageService.createPage({
      request_id,
      ...buildDuplicatePagePayload(await PageService.getPage(pageId), suffix),
    }),
  );
  void recordCopiedMentions(copy.id, parsePageContent(copy.content));
  handleNewPage(copy);
  return copy;
}

/** Marks or unmarks a favorite; without an argument, the open page. */
export async function handleToggleFavorite(pageOrId?: string | { id?: unknown } | null): Promise<void> {
  const given = typeof pageOrId === 'string' ? pageOrId : pageOrId?.id;
  const page = findPage(typeof given === 'string' ? given : pageStore.getState().selectedPage?.id);
  if (!page) return;
  const mark = { is_favorite: !isPageFavorite(page) };
  const save = (change: NamedChange) => PageService.updatePage(page.id, { properties: mark }, { change });
  try {
    // Where the server keeps none beside the properties, no answer would take it away again.
    const beside = 'is_favorite' in page ? mark : {};
    await changePage(page.id, { ...beside, metadata: mark, properties: mark }, save);
  } catch (error) {
    logger.error('[handleToggleFavorite] Error updating favorite status:', error);
    notify('Failed to update favorite. Please try again.');
  }
}

/**
 * Puts a page where its place is in the list, and takes its followers along into its teamspace. `index` is its place in the
 * list, where several pages may have one position.
 */
function arrangePage(pageId: string, followers: ReadonlySet<string>, index?: number): void {
  const { pages, byId } = pageStore.getState();
  const page = byId.get(pageId);
  if (!page) return;
  const others = pages
    .filter((other) => other !== page)
    .map((other) => (followers.has(other.id) ? { ...other, teamspace_id: page.teamspace_id } : other));
  setPages(index === undefined ? insertByPosition(others, [page]) : others.toSpliced(index, 0, page));
}

async function savePlace(
  page: PageRecord,
  place: PagePlace,
  position?: number,
  index = pageStore.getState().pages.indexOf(page),
  recall?: Recall,
): Promise<void> {
  const { parentId, teamspaceId } = place;
  const { pages } = pageStore.getState();
  const followers = page.teamspace_id === teamspaceId ? new Set<string>() : collectDescendantIds(pages, page.id);
  postponeRefreshes(MOVE_PAUSE_MS);
  const move = (change: NamedChange) => PageService.moveBlock(page.id, parentId, teamspaceId, position, change);
  const saving = changePage(page.id, toPatch(place), move, recall);
  arrangePage(page.id, followers);
  try {
    await saving;
    const moved = findPage(page.id);
    if (moved && parentId !== page.parent_id) void linkFromParent(findPage(parentId), moved);
  } catch (error) {
    // Without a connection the reload fails as well.
    arrangePage(page.id, followers, index);
    void refreshWorkspace();
    throw error;
  }
}

/** Puts a page beside a favorite in their list, and makes it one of them. In its own place it stays where it is. */
async function orderFavorites(page: PageRecord, { overPageId, dropPosition }: PageMoveAction): Promise<void> {
  const favorites = pageStore.getState().pages.filter(isPageFavorite).map(asFavorite);
  const { position, shifted } = computeReorderPosition(favorites, page.id, overPageId ?? '', dropPosition);
  if (!isPageFavorite(page)) void handleToggleFavorite(page.id);
  try {
    const saves = [{ id: page.id, position }, ...shifted].map((moved) => {
      const metadata = { favorite_position: moved.position };
      return changePage(moved.id, { metadata }, (change) => PageService.updatePage(moved.id, { metadata }, { change }));
    });
    await Promise.all(saves);
  } catch (error) {
    logger.error('Error during moving page:', error);
    notify('Move failed. Reverting...');
  }
}

/** A page was dropped somewhere in the sidebar. */
export async function handleMovePage(move: PageMoveAction): Promise<void> {
  const page = findPage(move.pageId);
  if (!page) return;
  const { pages, byId } = pageStore.getState();
  if (move.sectionId === 'favorites') {
    if (move.action === 'section') return handleToggleFavorite(page.id);
    const isBesideFavorite = buildPageTree(pages, 'favorites', true).roots.includes(move.overPageId ?? '');
    if (move.action === 'reorder' && isBesideFavorite) return orderFavorites(page, move);
  }
  // A row stays in its database.
  if (page.type === 'database_row') return;
  const place = resolvePageMove(pages, byId, move);
  if (!place) return;
  const shifts = place.shifted.map(({ id, position }) => {
    const sibling = byId.get(id);
    if (!sibling) return null;
    const { parent_id: parentId, teamspace_id: teamspaceId } = sibling;
    return savePlace(sibling, { parentId, teamspaceId, position }, position, pages.indexOf(sibling));
  });
  try {
    await Promise.all([savePlace(page, place, place.position, pages.indexOf(page)), ...shifts]);
  } catch (error) {
    logger.error('Error during moving page:', error);
    notify('Move failed. Reverting...');
  }
}

/** A page was sent to a destination chosen from a list, where it keeps its position. Rejects with the reason. */
export async function movePageFromDialog(
  pageId: string,
  { parentId, teamspaceId }: Omit<PagePlace, 'position'>,
  recall: Recall,
) {
  const page = findPage(pageId);
  if (!page || isDescendantOrSelf(pageStore.getState().byId, parentId, pageId)) return;
  await savePlace(page, { parentId, teamspaceId, position: page.position }, undefined, undefined, recall);
}

/** Whether a page may be deleted; when not, the user is told why. Ask before any dialog opens. */
export function mayTrashPage(page: Pick<PageRecord, 'properties'> | null | undefined): boolean {
  if (!isHomeDatabase(page)) return true;
  notify(HOME_DATABASE_REFUSAL);
  return false;
}

/** Takes pages that are gone out of the workspace, with what lies below them. */
function handlePageDeleted(pageId: string): void {
  const { pages, selectedPage } = pageStore.getState();
  const gone = collectDescendantIds(pages, pageId).add(pageId);
  if (selectedPage && gone.has(selectedPage.id)) handlePageSelect(null);
  setPages(pages.filter(({ id }) => !gone.has(id)));
}

/** When the open page is deleted, or a page above it, the nearest page that is left opens. */
function navigateAfterTrash(pageId: string): void {
  const { breadcrumbs } = pageStore.getState();
  const index = breadcrumbs.findIndex(({ id }) => id === pageId);
  if (index < 0) return;
  const parent = breadcrumbs[index - 1];
  if (parent) openPage(parent.id);
  else navigateInApp('/dashboard');
}

/** Moves a page to the trash and out of the workspace. Tells the user when that fails. */
export async function movePageToTrash(pageId: string): Promise<boolean> {
  const page = findPage(pageId);
  if (!mayTrashPage(page)) return false;
  try {
    await PageService.moveToTrash(pageId);
  } catch (error) {
    logger.error('Error moving page to trash:', error);
    notify(errorText(error, `Failed to move "${titleOf(page)}" to trash.`));
    return false;
  }
  navigateAfterTrash(pageId);
  handlePageDeleted(pageId);
  return true;
}
