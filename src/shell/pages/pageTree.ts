import type { PageRecord } from '../../shared/records';
import { asFavorite, getRecentPages, isPageFavorite } from './pageMarks';
import { compareSiblingOrder, normalizeParentId } from './pageOrder';

/** "favorites", "recent", "private", or "ts-" followed by a teamspace's id. */
export type SectionId = string;

/** One section of the sidebar: ids only, so that it stays the same while its pages change. */
export interface PageTree {
  /** How many pages the section has, shown or not. */
  total: number;
  /** How many of them wait until the user asks for all. */
  more: number;
  roots: readonly string[];
  childrenOf: ReadonlyMap<string, readonly string[]>;
}

/** How many pages a section shows until the user asks for all. */
const SECTION_LIMIT = 10;

export function listSectionPages(pages: readonly PageRecord[], sectionId: SectionId): PageRecord[] {
  if (sectionId === 'recent') return getRecentPages(pages);
  if (sectionId === 'favorites') return pages.filter(isPageFavorite);
  // Database rows are not listed in the sidebar, but an open one is in the store.
  const isListed = (page: PageRecord) => page.type !== 'database_row';
  if (sectionId === 'private') {
    return pages.filter((page) => isListed(page) && !page.teamspace_id && !isPageFavorite(page));
  }
  return pages.filter((page) => isListed(page) && page.teamspace_id && `ts-${page.teamspace_id}` === sectionId);
}

/** The favorites, with the pages below them: those of a private one are listed nowhere else. */
function listFavoriteTree(pages: readonly PageRecord[]): PageRecord[] {
  const shown = new Set(pages.filter(isPageFavorite).map(({ id }) => id));
  const isBelowShown = ({ id, parent_id, type }: PageRecord) =>
    type !== 'database_row' && !shown.has(id) && shown.has(normalizeParentId(parent_id) ?? '');
  for (let added = pages.filter(isBelowShown); added.length > 0; added = pages.filter(isBelowShown)) {
    for (const { id } of added) shown.add(id);
  }
  return pages.filter(({ id }) => shown.has(id));
}

/** The pages of a section that have a row in its tree, or get one when the rows above them are opened. */
export function listTreePages(pages: readonly PageRecord[], sectionId: SectionId): PageRecord[] {
  if (sectionId === 'favorites') return listFavoriteTree(pages);
  const all = listSectionPages(pages, sectionId);
  if (sectionId === 'recent') return all;
  const parentOf = new Map(all.map(({ id, parent_id }) => [id, normalizeParentId(parent_id)]));
  return all.filter(({ id }) => {
    let above = parentOf.get(id);
    // Pages may contain each other.
    for (let level = 0; above && level < all.length; level += 1) above = parentOf.get(above);
    return above === null;
  });
}

const idsInOrder = (pages: PageRecord[]) => pages.sort(compareSiblingOrder).map(({ id }) => id);

const isTopLevel = (page: PageRecord) => !normalizeParentId(page.parent_id);

function listFirstPages(all: readonly PageRecord[], sectionId: SectionId): PageRecord[] {
  if (sectionId === 'recent') return all.slice(0, SECTION_LIMIT);
  const parentOf = new Map(all.map(({ id, parent_id }) => [id, normalizeParentId(parent_id)]));
  const top =
    sectionId === 'favorites'
      ? all.filter(isPageFavorite).map(asFavorite).sort(compareSiblingOrder)
      : all.filter(isTopLevel);
  const first = new Set(top.slice(0, SECTION_LIMIT).map(({ id }) => id));
  // Sub-pages come with their parents. Counted with the others, they would vanish as soon as there are ten newer pages.
  return all.filter(({ id }) => {
    let above: string | null | undefined = id;
    // Pages may contain each other.
    for (let level = 0; above && !first.has(above) && level < all.length; level += 1) above = parentOf.get(above);
    return above && first.has(above);
  });
}

export function buildPageTree(pages: readonly PageRecord[], sectionId: SectionId, showsAll = false): PageTree {
  const all = listTreePages(pages, sectionId);
  const first = listFirstPages(all, sectionId);
  const counts = { total: all.length, more: all.length - first.length };
  const shown = showsAll ? all : first;
  if (sectionId === 'recent') return { ...counts, roots: shown.map(({ id }) => id), childrenOf: new Map() };

  const ids = new Set(shown.map(({ id }) => id));
  const roots: PageRecord[] = [];
  const below = new Map<string, PageRecord[]>();
  for (const page of shown) {
    const parentId = normalizeParentId(page.parent_id);
    const isRow = page.type === 'database_row';
    if (sectionId === 'favorites' ? isRow || !parentId || !ids.has(parentId) : !parentId && !isRow) roots.push(page);
    if (!parentId || isRow) continue;
    const siblings = below.get(parentId);
    if (siblings) siblings.push(page);
    else below.set(parentId, [page]);
  }
  return {
    ...counts,
    roots: idsInOrder(sectionId === 'favorites' ? roots.map(asFavorite) : roots),
    childrenOf: new Map([...below].map(([id, children]) => [id, idsInOrder(children)])),
  };
}

const sameIds = (a: readonly string[] | undefined, b: readonly string[]) =>
  a?.length === b.length && a.every((id, index) => id === b[index]);

/** Reuses the previous lists where nothing moved, and the previous tree when nothing moved at all. */
export function keepUnchangedTree(before: PageTree, after: PageTree): PageTree {
  const roots = sameIds(before.roots, after.roots) ? before.roots : after.roots;
  let isSame = roots === before.roots && before.total === after.total && before.more === after.more;
  isSame &&= before.childrenOf.size === after.childrenOf.size;
  const childrenOf = new Map<string, readonly string[]>();
  for (const [id, children] of after.childrenOf) {
    const earlier = before.childrenOf.get(id);
    const kept = earlier && sameIds(earlier, children) ? earlier : children;
    if (kept !== earlier) isSame = false;
    childrenOf.set(id, kept);
  }
  return isSame ? before : { ...after, roots, childrenOf };
}
