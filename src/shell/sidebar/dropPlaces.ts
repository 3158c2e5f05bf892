import type { PageRecord } from '../../shared/records';
import {
  isDescendantOrSelf,
  isHomeDatabase,
  moveRefusal,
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

/** Why a page cannot be put there; nothing where it can. */
export function refusalOf(
  pageId: string,
  { sectionId, pageId: overPageId, position }: DropPlace,
  byId: ReadonlyMap<string, PageRecord>,
): string | undefined {
  const page = byId.get(pageId);
  const isNested = position === 'nest';
  if (overPageId === pageId || (sectionId === 'favorites' && !isNested)) return undefined;
  const title = page?.title || 'Untitled';
  const reason = moveRefusal(page);
  if (reason) return `"${title}" was not moved. ${reason}. Elsewhere, you can link to it: type @ and its name.`;
  if (isDescendantOrSelf(byId, overPageId, pageId))
    return `"${title}" cannot go into a page that lies in it. Move that page out first.`;
  if (!isNested && isHomeDatabase(byId.get(byId.get(overPageId ?? '')?.parent_id ?? '')))
    return 'These pages stand in the order of their age. Drop it on one of them to put it inside.';
  return undefined;
}

/** The move that a drop asks for; null when it would change nothing or put a page where it cannot go. */
export function resolveDrop(
  dragged: { pageId: string; sectionId: SectionId },
  place: DropPlace | null,
  byId: ReadonlyMap<string, PageRecord>,
): PageMoveAction | null {
  if (!place || refusalOf(dragged.pageId, place, byId)) return null;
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
