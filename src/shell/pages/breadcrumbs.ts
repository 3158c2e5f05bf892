import { registerAccountCache } from '../../core/accountCaches';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import { getBreadcrumbParentId } from '../../shared/pageRecords';
import type { Breadcrumb, PageRecord } from '../../shared/records';
import { handlePageSelect, openPage } from './pageActions';
import { findPage, pageStore } from './pageStore';

const MAX_TRAIL = 20;

/** Ancestors of the open page that the page list lacks, such as a row; null when one cannot be read. */
const ancestors = new Map<string, PageRecord | null>();

registerAccountCache(() => ancestors.clear());

function crumbOf(page: PageRecord): Breadcrumb {
  return {
    id: page.id,
    title: page.title || 'Untitled',
    type: page.type || 'page',
    onClick: () => {
      handlePageSelect(findPage(page.id) ?? page);
      openPage(page.id);
    },
  };
}

/** The trail of a page as far as it is known, and the ancestor to read next. */
function getPageBreadcrumbs(page: PageRecord | null): { pages: PageRecord[]; missing: string | null } {
  const pages: PageRecord[] = [];
  for (let next = page; next && !pages.includes(next) && pages.length < MAX_TRAIL; ) {
    pages.unshift(next);
    const parentId = getBreadcrumbParentId(next);
    const parent: PageRecord | null | undefined = parentId ? (findPage(parentId) ?? ancestors.get(parentId)) : null;
    if (parent === undefined) return { pages, missing: parentId };
    next = parent;
  }
  return { pages, missing: null };
}

async function readAncestor(id: string): Promise<void> {
  ancestors.set(id, null);
  try {
    ancestors.set(id, await PageService.getPageViaApi(id, { includeChildren: false }));
  } catch (error) {
    logger.warn('[breadcrumbs] Ancestor not accessible:', id, error);
  }
  loadBreadcrumbs();
}

const isSame = (a: readonly Breadcrumb[], b: readonly Breadcrumb[]) =>
  a.length === b.length &&
  a.every(({ id, title, type }, i) => id === b[i]?.id && title === b[i].title && type === b[i].type);

function loadBreadcrumbs(): void {
  const { selectedPage, breadcrumbs } = pageStore.getState();
  const { pages, missing } = getPageBreadcrumbs(selectedPage);
  const trail = pages.map(crumbOf);
  if (!isSame(trail, breadcrumbs)) pageStore.setState({ breadcrumbs: trail });
  if (missing) void readAncestor(missing);
}

/** Keeps the open page's breadcrumbs current, also when an ancestor is renamed. Returns the function that unsubscribes. */
export function followSelectedPage(): () => void {
  loadBreadcrumbs();
  return pageStore.subscribe((state, before) => {
    if (state.selectedPage?.id !== before.selectedPage?.id) ancestors.clear();
    if (state.selectedPage !== before.selectedPage || state.pages !== before.pages) loadBreadcrumbs();
  });
}
