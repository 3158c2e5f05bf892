import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import { isPageTrashed } from '../../data/pages/pageFlags';
import { toPageSummary } from '../../data/pages/pageSummary';
import type { Breadcrumb, PageRecord, Teamspace } from '../../shared/records';
import { isSamePlace } from './pageMarks';
import { insertByPosition } from './pageOrder';

export interface PagesState {
  /** All pages and databases and the favorite rows, in the order of the server. They never hold their text. */
  pages: readonly PageRecord[];
  /** The same pages by id; mutated in place. */
  byId: ReadonlyMap<string, PageRecord>;
  /** A snapshot that is replaced only when a page is added, removed or moved. */
  arrangement: readonly PageRecord[];
  teamspaces: readonly Teamspace[];
  isLoading: boolean;
  /** A sentence for the user when the pages could not be loaded; the list stays as it was. */
  error: string | null;
  /** There may be teamspaces, but they have not been loaded yet. */
  lacksTeamspaces: boolean;
  /** The summary of the page in the address: the list's own copy while the list has it. `openPages` has all of it. */
  selectedPage: PageRecord | null;
  /** The selected page's ancestors, outermost first, the page itself last. */
  breadcrumbs: readonly Breadcrumb[];
}

const EMPTY: PagesState = {
  pages: [],
  byId: new Map(),
  arrangement: [],
  teamspaces: [],
  isLoading: true,
  error: null,
  lacksTeamspaces: true,
  selectedPage: null,
  breadcrumbs: [],
};

/** What the signed-in workspace holds. Components read it through `usePages.ts`, everything else through `getState`. */
export const pageStore = createStore<PagesState>(() => EMPTY);

let byId = new Map<string, PageRecord>();

function resetAccountWorkspaceState(): void {
  byId = new Map();
  pageStore.setState(EMPTY, true);
}

registerAccountCache(resetAccountWorkspaceState);

export function setPages(pages: readonly PageRecord[]): void {
  const { pages: before, selectedPage } = pageStore.getState();
  let { arrangement } = pageStore.getState();
  if (pages.length !== before.length || pages.some(({ id }, index) => id !== before[index]?.id)) {
    byId = new Map(pages.map((page) => [page.id, page]));
    arrangement = pages;
  } else {
    const changed = pages.filter((page, index) => page !== before[index]);
    if (changed.length === 0) return;
    for (const page of changed) {
      const earlier = byId.get(page.id);
      if (!earlier || !isSamePlace(earlier, page)) arrangement = pages;
      byId.set(page.id, page);
    }
  }
  const selected = byId.get(selectedPage?.id ?? '') ?? selectedPage;
  pageStore.setState({ pages, byId, arrangement, selectedPage: selected });
}

/** Replaces a page wherever it is held; one that the list lacks is added when asked for. */
export function upsertPageInList(given: PageRecord, { add = false } = {}): void {
  const { pages, selectedPage } = pageStore.getState();
  const page = toPageSummary(given);
  const held = byId.get(page.id);
  if (held) setPages(held === page ? pages : pages.with(pages.indexOf(held), page));
  else if (add) setPages(insertByPosition(pages, [page]));
  else if (selectedPage?.id === page.id) pageStore.setState({ selectedPage: page });
}

/** Selects a page, or none. */
export function setSelectedPage(page: PageRecord | null): void {
  const selectedPage = page && toPageSummary(page);
  if (selectedPage === pageStore.getState().selectedPage) return;
  pageStore.setState({ selectedPage });
  if (selectedPage) upsertPageInList(selectedPage, { add: !isPageTrashed(selectedPage) });
}

/** The page as the workspace holds it, listed or open. */
export function findPage(pageId: string | null | undefined): PageRecord | null {
  const { selectedPage } = pageStore.getState();
  if (!pageId) return null;
  return byId.get(pageId) ?? (selectedPage?.id === pageId ? selectedPage : null);
}
