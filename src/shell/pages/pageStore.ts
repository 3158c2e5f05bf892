import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import type { Breadcrumb, PageRecord, Teamspace } from '../../data/records';

export interface PagesState {
  /** All pages and databases and the favourite rows, in the order of the server. Listed pages may lack their text. */
  pages: readonly PageRecord[];
  byId: ReadonlyMap<string, PageRecord>;
  teamspaces: readonly Teamspace[];
  isLoading: boolean;
  /** A sentence for the user when the pages could not be loaded; the list stays as it was. */
  error: string | null;
  /** The page open in the editor: the list's own copy while the list has it. */
  selectedPage: PageRecord | null;
  /** The way to the selected page, outermost first, the page itself last. */
  breadcrumbs: readonly Breadcrumb[];
}

const EMPTY: PagesState = {
  pages: [],
  byId: new Map(),
  teamspaces: [],
  isLoading: true,
  error: null,
  selectedPage: null,
  breadcrumbs: [],
};

/** What the signed-in workspace holds. Components read it through `usePages.ts`, everything else through `getState`. */
export const pageStore = createStore<PagesState>(() => EMPTY);

registerAccountCache(() => pageStore.setState(EMPTY, true));

export function setPages(pages: readonly PageRecord[]): void {
  const { pages: before, selectedPage } = pageStore.getState();
  if (pages === before) return;
  const byId = new Map(pages.map((page) => [page.id, page]));
  pageStore.setState({ pages, byId, selectedPage: byId.get(selectedPage?.id ?? '') ?? selectedPage });
}

/** Replaces a page wherever it is held; one that the list lacks is added when asked for. */
export function putPage(page: PageRecord, { add = false } = {}): void {
  const { pages, byId, selectedPage } = pageStore.getState();
  const held = byId.get(page.id);
  if (held) setPages(held === page ? pages : pages.with(pages.indexOf(held), page));
  else if (add) setPages([...pages, page]);
  else if (selectedPage?.id === page.id) pageStore.setState({ selectedPage: page });
}

/** A page as a list shows it: its text grows old unseen, so it is loaded again when the page is opened. */
function withoutText(page: PageRecord): PageRecord {
  const { content: _content, children: _children, _localSyncTimestamp, ...summary } = page;
  return summary;
}

/** Opens a page, or none. Only the open page keeps its text. */
export function setSelectedPage(page: PageRecord | null): void {
  const { pages, selectedPage: before } = pageStore.getState();
  if (page === before) return;
  pageStore.setState({ selectedPage: page });
  const left = before && before.id !== page?.id ? before.id : null;
  let isListed = page === null;
  const changed = pages.map((held) => {
    if (held.id === left) return withoutText(held);
    if (held.id !== page?.id) return held;
    isListed = true;
    return page;
  });
  setPages(isListed || !page ? changed : [...changed, page]);
}

/** The page as the workspace holds it, listed or open. */
export function findPage(pageId: string | null | undefined): PageRecord | null {
  const { byId, selectedPage } = pageStore.getState();
  if (!pageId) return null;
  return byId.get(pageId) ?? (selectedPage?.id === pageId ? selectedPage : null);
}
