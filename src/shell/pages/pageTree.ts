import { isSameList } from '../../shared/objects';
import type { PageRecord } from '../../shared/records';
import { isTemplatePage } from '../../shared/titles';
import { findHomeDatabase } from './homeDatabase';
import { asFavorite, getRecentPages, isPageFavorite } from './pageMarks';
import { collectDescendantIds, compareSiblingOrder, normalizeParentId } from './pageOrder';

/** "favorites", "recent", "private", or "ts-" followed by a teamspace's id. */
export type SectionId = string;

/** One section of the sidebar: ids only, so that it stays the same while its pages change. */
export interface PageTree {
  /** How many pages the section has, shown or not. */
  total: number;
  /** How many of them wait until the user asks for all. */
  more: number;
  /** The home database, if the section lists it. How many of its pages wait matters only while it is unfolded. */
  home: { id: string; more: number } | null;
  roots: readonly string[];
  childrenOf: ReadonlyMap<string, readonly string[]>;
}

/** The section that lists a page by its place, whether or not it is a favorite as well. */
export const sectionOf = ({ teamspace_id }: PageRecord): SectionId => (teamspace_id ? `ts-${teamspace_id}` : 'private');

/** How many pages a section shows until the user asks for all, and how many the home database. */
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

/** A row that stands by itself, as most databases don't list theirs. */
const isFavoriteRow = (page: PageRecord) => page.type === 'database_row' && isPageFavorite(page);

/** Of all databases, only the home database lists its rows, and no templates. */
const isHomeRow = (page: PageRecord, home: PageRecord | undefined): boolean =>
  page.type === 'database_row' && page.parent_id === home?.id && !isFavoriteRow(page) && !isTemplatePage(page);

/** The favorites, with the pages below them: those of a private one are listed nowhere else. */
function listFavoriteTree(pages: readonly PageRecord[], home: PageRecord | undefined): PageRecord[] {
  const shown = new Set(pages.filter(isPageFavorite).map(({ id }) => id));
  const isBelowShown = (page: PageRecord) =>
    !shown.has(page.id) &&
    shown.has(normalizeParentId(page.parent_id) ?? '') &&
    (page.type !== 'database_row' || isHomeRow(page, home));
  for (let added = pages.filter(isBelowShown); added.length > 0; added = pages.filter(isBelowShown)) {
    for (const { id } of added) shown.add(id);
  }
  return pages.filter(({ id }) => shown.has(id));
}

/** The pages of a section that have a row in its tree, or get one when the rows above them are opened. */
export function listTreePages(pages: readonly PageRecord[], sectionId: SectionId): PageRecord[] {
  const home = findHomeDatabase(pages);
  if (sectionId === 'favorites') return listFavoriteTree(pages, home);
  const listed = listSectionPages(pages, sectionId);
  if (sectionId === 'recent') return listed;
  const all = home && listed.includes(home) ? [...listed, ...pages.filter((page) => isHomeRow(page, home))] : listed;
  const parentOf = new Map(all.map(({ id, parent_id }) => [id, normalizeParentId(parent_id)]));
  return all.filter(({ id }) => {
    let above = parentOf.get(id);
    // Pages may contain each other.
    for (let level = 0; above && level < all.length; level += 1) above = parentOf.get(above);
    return above === null;
  });
}

const idsInOrder = (pages: PageRecord[]) => pages.sort(compareSiblingOrder).map(({ id }) => id);

/** How the home database lists its pages. */
const idsNewestFirst = (pages: PageRecord[]) =>
  pages
    .sort((a, b) => Date.parse(b.created_at) - Date.parse(a.created_at) || a.id.localeCompare(b.id))
    .map(({ id }) => id);

const isTopLevel = (page: PageRecord) => !normalizeParentId(page.parent_id);

function listFirstPages(all: readonly PageRecord[], sectionId: SectionId, homeId: string | undefined): PageRecord[] {
  if (sectionId === 'recent') return all.slice(0, SECTION_LIMIT);
  const parentOf = new Map(all.map(({ id, parent_id }) => [id, normalizeParentId(parent_id)]));
  const top =
    sectionId === 'favorites'
      ? all.filter(isPageFavorite).map(asFavorite).sort(compareSiblingOrder)
      : all.filter(isTopLevel);
  const first = new Set(top.slice(0, SECTION_LIMIT).map(({ id }) => id));
  if (homeId) {
    // Whoever makes a page finds it there, however many other pages there are.
    first.add(homeId);
    const inHome = idsNewestFirst(all.filter((page) => page.parent_id === homeId && !isFavoriteRow(page)));
    for (const id of inHome.slice(SECTION_LIMIT)) parentOf.delete(id);
  }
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
  const homeId = findHomeDatabase(all)?.id;
  const first = listFirstPages(all, sectionId, homeId);
  const shown = showsAll ? all : first;
  const total = all.length;
  const waiting = total - first.length;
  if (sectionId === 'recent') {
    return { total, more: waiting, home: null, roots: shown.map(({ id }) => id), childrenOf: new Map() };
  }

  const ids = new Set(shown.map(({ id }) => id));
  const roots: PageRecord[] = [];
  const below = new Map<string, PageRecord[]>();
  for (const page of shown) {
    const parentId = normalizeParentId(page.parent_id);
    if (!parentId || !ids.has(parentId) || isFavoriteRow(page)) {
      roots.push(page);
      continue;
    }
    const siblings = below.get(parentId);
    if (siblings) siblings.push(page);
    else below.set(parentId, [page]);
  }
  const home = homeId ? { id: homeId, more: countBelow(all, homeId) - countBelow(first, homeId) } : null;
  return {
    total,
    more: waiting - (home?.more ?? 0),
    home,
    roots: idsInOrder(sectionId === 'favorites' ? roots.map(asFavorite) : roots),
    childrenOf: new Map(
      [...below].map(([id, children]) => [id, (id === homeId ? idsNewestFirst : idsInOrder)(children)]),
    ),
  };
}

const countBelow = (pages: readonly PageRecord[], id: string) => collectDescendantIds(pages, id).size;

const sameIds = (a: readonly string[] | undefined, b: readonly string[]) => a !== undefined && isSameList(a, b);

/** Reuses the previous lists where nothing moved, and the previous tree when nothing moved at all. */
export function keepUnchangedTree(before: PageTree, after: PageTree): PageTree {
  const roots = sameIds(before.roots, after.roots) ? before.roots : after.roots;
  let isSame = roots === before.roots && before.total === after.total && before.more === after.more;
  isSame &&= before.home?.id === after.home?.id && before.home?.more === after.home?.more;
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
