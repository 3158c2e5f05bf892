/*
 * Turns drag events into a drop place in the sidebar store, and the final drop into a page move.
 * Start records the dragged row, each move looks up a place by pointer or arrow key and passes it
 * to `showPlace`, and the end resolves the stored place once more before moving the page. The last
 * refusal, the pointer and the function that ends scrolling live in this module between events, so
 * start must run before the moves and end must clean up after them.
 */
import type { DragDropManager, DragEndEvent, DragMoveEvent, DragStartEvent } from '@dnd-kit/dom';
import { scrollHeldList } from '../../kit/edgeScroll';
import { findPage, handleMovePage, notify, pageStore, type SectionId } from '../pages';
import { type DropPlace, dropPositionAt, listKeyboardStops, refusalOf, resolveDrop } from './dropPlaces';
import { expandRow, sidebarStore } from './sidebarStore';

/** Rows and sections identify themselves by data attributes, so nothing is measured before it is needed. */
const TARGETS = '[data-row], [data-empty]';

const sectionOf = (element: Element): SectionId | null =>
  element.closest<HTMLElement>('[data-section]')?.dataset.section ?? null;

/** In the list, the height alone tells the place: a grip reaches out of its row. */
function placeAt(x: number, y: number): DropPlace | null {
  // Only the list is looked up at the pointer's own x. The row is then looked up at the middle of
  // the list: in a list from 0 to 240, a pointer at 5 is treated as if it were at 120.
  const list = document.elementFromPoint(x, y)?.closest('[data-scrolls]')?.getBoundingClientRect();
  const under = list && document.elementFromPoint(list.left + list.width / 2, y);
  const sectionId = under && sectionOf(under);
  if (!sectionId) return null;
  const row = under.closest<HTMLElement>('[data-row]');
  // Within a section but not on a page, the place is the section itself.
  if (!row?.dataset.pageId) return { sectionId, pageId: null, position: null };
  const { top, height } = row.getBoundingClientRect();
  return { sectionId, pageId: row.dataset.pageId, position: dropPositionAt(y - top, height) };
}

/**
 * Two nulls count as the same place, a null and a place do not.
 */
const isSamePlace = (a: DropPlace | null, b: DropPlace | null) =>
  a?.sectionId === b?.sectionId && a?.pageId === b?.pageId && a?.position === b?.position;

/** Why the dragged page cannot go where it is held now. */
let refusal: string | undefined;

/** Highlights a drop target if the dragged page may go there. */
function showPlace(found: DropPlace | null): void {
  const { dragged, dropPlace } = sidebarStore.getState();
  const { byId } = pageStore.getState();
  refusal = dragged && found ? refusalOf(dragged.pageId, found, byId) : undefined;
  // A forbidden place is stored as null, so it gets no highlight, while `refusal` keeps the reason
  // for the end of the drag.
  const place = dragged && resolveDrop(dragged, found, byId) ? found : null;
  // Moves come in quick succession; the store is only written when the place changes.
  if (!isSamePlace(place, dropPlace)) sidebarStore.setState({ dropPlace: place });
}

/** Arrow keys step through the drop targets and skip invalid ones. */
function placeByKey(step: 1 | -1, area: Element): { place: DropPlace; element: HTMLElement } | null {
  const { dragged, dropPlace } = sidebarStore.getState();
  if (!dragged) return null;
  const elements = [...area.querySelectorAll<HTMLElement>(TARGETS)].filter(sectionOf);
  // Kept in the same order as `elements`, so that an index found here also finds the element.
  const lines = elements.map((element) => ({
    sectionId: sectionOf(element) ?? '',
    pageId: element.dataset.pageId ?? null,
    depth: Number(element.dataset.depth ?? 0),
  }));
  const stops = listKeyboardStops(lines);
  // Before the first step there is no place yet, so the search starts at the dragged page's own
  // middle. Stops there resolve to no move and are passed over.
  const from = dropPlace ?? { ...dragged, position: 'nest' };
  const { byId } = pageStore.getState();
  for (let at = stops.findIndex((stop) => isSamePlace(stop, from)) + step; stops[at]; at += step) {
    const place = stops[at];
    if (!place || !resolveDrop(dragged, place, byId)) continue;
    const line = lines.findIndex(({ sectionId, pageId }) => sectionId === place.sectionId && pageId === place.pageId);
    const element = elements[line];
    return element ? { place, element } : null;
  }
  return null;
}

/**
 * Shares of a row's height that fall in the matching band of `dropPositionAt`: 0.1 is within the
 * top 0.3, 0.5 in the middle, 0.9 past 0.7.
 */
const HEIGHTS = { above: 0.1, nest: 0.5, below: 0.9 };

function moveByKey(event: DragMoveEvent, manager: DragDropManager, area: Element): void {
  event.preventDefault();
  // Sideways arrows have no vertical part and find nothing.
  const found = event.by?.y ? placeByKey(event.by.y > 0 ? 1 : -1, area) : null;
  if (!found) return;
  const { place, element } = found;
  showPlace(place);
  // Scrolling comes before measuring, because it changes where the row is in the window.
  element.scrollIntoView({ block: 'nearest' });
  const { left, top, height } = element.getBoundingClientRect();
  const to = { x: left + 24, y: top + height * HEIGHTS[place.position ?? 'nest'] };
  // Not propagated, as a move event with a `to` would come back here and be taken for a pointer
  // move.
  manager.actions.move({ to, cancelable: false, propagate: false });
}

/**
 * Stays null during a keyboard drag, so scrolling then leaves the chosen place alone.
 */
let pointer: { x: number; y: number } | null = null;
let endScrolling = () => {};

/** The list can scroll while the pointer stands still. */
export function followScroll(): void {
  if (pointer) showPlace(placeAt(pointer.x, pointer.y));
}

export function handleSidebarDragStart({ operation: { source, position } }: DragStartEvent, area: Element): void {
  if (!(source?.element instanceof HTMLElement)) return;
  // `data-row` holds the section's id, not the row's.
  const { pageId, row: sectionId } = source.element.dataset;
  if (!pageId || !sectionId) return;
  const { left, top } = source.element.getBoundingClientRect();
  // Relative to the row's corner: a press at (110, 215) on a row at (100, 200) gives (10, 15).
  const grip = { x: position.initial.x - left, y: position.initial.y - top };
  sidebarStore.setState({ dragged: { pageId, sectionId, grip }, dropPlace: null });
  refusal = undefined;
  const startY = position.initial.y;
  // The pointer is passed as a function because it changes during the drag; until the first move
  // the start height stands in.
  endScrolling = scrollHeldList(area, startY, () => pointer?.y ?? startY);
}

export function handleSidebarDragMove(event: DragMoveEvent, manager: DragDropManager, area: Element): void {
  if (!event.to) {
    moveByKey(event, manager, area);
    return;
  }
  pointer = event.to;
  followScroll();
}

/** After a keyboard move, the focus follows the page to its new place. */
function focusGrip({ sectionId }: DropPlace, pageId: string): void {
  // Waits a frame so that the moved row can be drawn first. If it is not there, the focus stays
  // where it is.
  requestAnimationFrame(() => {
    const row = document.querySelector(`[data-row="${sectionId}"][data-page-id="${pageId}"]`);
    row?.querySelector<HTMLElement>('[data-grip]')?.focus();
  });
}

const PLACES = { above: 'Above', nest: 'Inside', below: 'Below' };

/** What screen readers say about a drop target. */
export function describePlace({ pageId, position }: DropPlace): string {
  return position ? `${PLACES[position]} ${findPage(pageId)?.title || 'Untitled'}` : 'At the end of the section';
}

export function handleSidebarDragEnd({ canceled, nativeEvent }: DragEndEvent): void {
  const { dragged, dropPlace } = sidebarStore.getState();
  pointer = null;
  endScrolling();
  // Checked again against the present pages, which may have changed since the place was
  // highlighted.
  const move = !canceled && dragged && resolveDrop(dragged, dropPlace, pageStore.getState().byId);
  const dropOutcome = move && dropPlace ? `Dropped: ${describePlace(dropPlace)}` : 'Left at its own place';
  sidebarStore.setState({ dragged: null, dropPlace: null, dropOutcome });
  if (!move) {
    // A cancelled drag, or a drop that has no reason to explain, ends without a notice.
    if (!canceled && refusal) notify(refusal, 'info');
    return;
  }
  // Opens the new parent, or the page would vanish into a collapsed row.
  if (move.action === 'nest' && dropPlace?.pageId) expandRow(dropPlace.sectionId, dropPlace.pageId);
  void handleMovePage(move);
  if (dropPlace && nativeEvent instanceof KeyboardEvent) focusGrip(dropPlace, move.pageId);
}
