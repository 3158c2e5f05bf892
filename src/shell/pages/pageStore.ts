import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import type { Breadcrumb, PageRecord, Teamspace } from '../../shared/records';
import { isSamePlace } from './pageMarks';

export interface PagesState {
  /** All pages and databases and the favorite rows, in the order of the server. Listed pages may lack their text. */
  pages: readonly PageRecord[];
  /** The same pages by id; mutated in place. */
  byId: ReadonlyMap<string, PageRecord>;
  /** A snapshot that is replaced only when a page is added, removed or moved. */
  arrangement: readonly PageRecord[];
  teamspaces: readonly Teamspace[];
  isLoading: boolean;
  /** A sentence for the user when the pages could not be loaded; the list stays as it was. */
  error: string | null;
  /** The page open in the editor: the list's own copy while the list has it. */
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
  selectedPage: null,
  breadcrumbs: [],
};

/** What the signed-in workspace holds. Components read it through `usePages.ts`, everything else through `getState`. */
export const pageStore = createStore<PagesState>(() => EMPTY);

let byId = new Map<string, PageRecord>();

registerAccountCache(() => {
  byId = new Map();
  pageStore.setState(EMPTY, true);
});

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

/** A page without its content, which would go stale in the list and is loaded again when the page is opened. */
function withoutText(page: PageRecord): PageRecord {
  if (!('content' in page || 'children' in page)) return page;
  const { content: _content, children: _children, _localSyncTimestamp, ...summary } = page;
  return summary;
}

/** Replaces a page wherever it is held; one that the list lacks is added when asked for. Only the open page keeps its text. */
export function putPage(given: PageRecord, { add = false } = {}): void {
  const { pages, selectedPage } = pageStore.getState();
  const page = selectedPage?.id === given.id ? given : withoutText(given);
  const held = byId.get(page.id);
  if (held) setPages(held === page ? pages : pages.with(pages.indexOf(held), page));
  else if (add) setPages([...pages, page]);
  else if (selectedPage?.id === page.id) pageStore.setState({ selectedPage: page });
}

/** Opens a page, or none. */
export function setSelectedPage(page: PageRecord | null): void {
  const { pages, selectedPage: before } = pageStore.getState();
  if (page === before) return;
  pageStore.setState({ selectedPage: page });
  let changed = pages;
  const put = (pageId: string, next: PageRecord) => {
    const index = pages.findIndex(({ id }) => id === pageId);
    changed = index < 0 ? changed : changed.with(index, next);
    return index >= 0;
  };
  if (before && before.id !== page?.id) put(before.id, withoutText(byId.get(before.id) ?? before));
  if (page && !put(page.id, page)) changed = [...changed, page];
  setPages(changed);
}

/** The page as the workspace holds it, listed or open. */
export function findPage(pageId: string | null | undefined): PageRecord | null {
  const { selectedPage } = pageStore.getState();
  if (!pageId) return null;
  return byId.get(pageId) ?? (selectedPage?.id === pageId ? selectedPage : null);
}
