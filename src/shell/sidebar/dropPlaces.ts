import type { PageRecord } from '../../shared/records';
import {
  isDescendantOrSelf,
  isHomeDatabase,
  type PageMoveAction,
  type SectionId,
  type SidebarDropPosition,
} from '../pages';

/** Where a dragged page would land: beside or in a page of a section, or in the section itself. */
export interface DropPlace {
  sectionId: SectionId;
  pageId: string | null;
  position: SidebarDropPosition | null;
}

/** The drop position for a height within a row: the middle nests the page, the edges put it above or below. */
export function dropPositionAt(offset: number, height: number): SidebarDropPosition {
  if (offset <= 0.3 * height) return 'above';
  return offset < 0.7 * height ? 'nest' : 'below';
}

/** Whether pages can be put there: a database's row only among the favorites, and nothing between the home pages. */
function takesPage(
  page: PageRecord | undefined,
  { sectionId, pageId, position }: DropPlace,
  byId: ReadonlyMap<string, PageRecord>,
): boolean {
  if (position === 'nest') return page?.type !== 'database_row';
  if (sectionId === 'favorites') return true;
  // Below another page, a row would be deleted with that one.
  return page?.type !== 'database_row' && !isHomeDatabase(byId.get(byId.get(pageId ?? '')?.parent_id ?? ''));
}

/** The move that a drop asks for; null when it would change nothing or put a page where it cannot go. */
export function resolveDrop(
  dragged: { pageId: string; sectionId: SectionId },
  place: DropPlace | null,
  byId: ReadonlyMap<string, PageRecord>,
): PageMoveAction | null {
  if (!place || !takesPage(byId.get(dragged.pageId), place, byId)) return null;
  const { pageId, position } = place;
  const move = { pageId: dragged.pageId, overPageId: pageId, dropPosition: position };
  if (!pageId) return { ...move, action: 'section', sectionId: place.sectionId };
  if (isDescendantOrSelf(byId, pageId, dragged.pageId)) return null;
  // The favorites have an order of their own.
  const isAboutFavorites = place.sectionId === 'favorites' || dragged.sectionId === 'favorites';
  const sectionId = isAboutFavorites ? place.sectionId : dragged.sectionId;
  return { ...move, action: position === 'nest' ? 'nest' : 'reorder', sectionId };
}

/** A row for keyboard dragging. A row without a page is an empty section. */
export interface KeyboardRow {
  sectionId: SectionId;
  pageId: string | null;
  depth: number;
}

/** Every place that the arrow keys stop at, from top to bottom; below a page only where that is not above the next. */
export function listKeyboardStops(rows: readonly KeyboardRow[]): DropPlace[] {
  return rows.flatMap(({ sectionId, pageId, depth }, index): DropPlace[] => {
    if (!pageId) return [{ sectionId, pageId, position: null }];
    const next = rows[index + 1];
    const isLast = next?.sectionId !== sectionId || next.depth < depth;
    const positions: SidebarDropPosition[] = isLast ? ['above', 'nest', 'below'] : ['above', 'nest'];
    return positions.map((position) => ({ sectionId, pageId, position }));
  });
}
