import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import type { PropertyReader } from '../../database/engine/formula/readerNames';
import type { PageRecord } from '../../shared/records';
import {
  createSidebarPage,
  findHomeDatabase,
  isPageFavorite,
  type PageTree,
  pageStore,
  type SectionId,
  sectionOf,
} from '../pages';
import type { DropPlace } from './dropPlaces';
import { rowIdOf, withoutBranch } from './treeRows';

/** A row: one page in one section. */
export interface RowPlace {
  pageId: string;
  sectionId: SectionId;
}

/** The menu of a row stands beside the button that opened it. */
export interface RowMenuState extends RowPlace {
  anchor: HTMLElement;
}

export type SidebarDialog =
  | { kind: 'move'; pageId: string }
  /** `readers`: what would lack something without the page, where that is known already. */
  | { kind: 'trash'; page: PageRecord; readers?: readonly PropertyReader[] }
  | { kind: 'teamspace' };

interface SidebarState {
  closedSections: ReadonlySet<SectionId>;
  fullSections: ReadonlySet<SectionId>;
  expandedRows: ReadonlySet<string>;
  /** The open page, or the one that was just chosen and is about to open. */
  markedPage: string | null;
  /** The row with the keyboard focus. */
  focused: RowPlace | null;
  /** `grip`: the point of the row where the drag began. */
  dragged: (RowPlace & { grip: { x: number; y: number } }) | null;
  dropPlace: DropPlace | null;
  /** What screen readers say about the last drop. */
  dropOutcome: string;
  menu: RowMenuState | null;
  dialog: SidebarDialog | null;
}

export const CHAT_SECTION = 'chats';

const EMPTY: SidebarState = {
  closedSections: new Set([CHAT_SECTION]),
  fullSections: new Set(),
  expandedRows: new Set(),
  markedPage: null,
  focused: null,
  dragged: null,
  dropPlace: null,
  dropOutcome: '',
  menu: null,
  dialog: null,
};

/** The sidebar's view state. Each row subscribes only to its own slice. */
export const sidebarStore = createStore<SidebarState>(() => EMPTY);

registerAccountCache(() => sidebarStore.setState(EMPTY, true));

export const isSameRow = (row: RowPlace | null, pageId: string, sectionId: SectionId): boolean =>
  row?.pageId === pageId && row.sectionId === sectionId;

export const useSidebar = <Value>(select: (state: SidebarState) => Value): Value => useStore(sidebarStore, select);

export const markOpenPage = () => sidebarStore.setState({ markedPage: pageStore.getState().selectedPage?.id ?? null });

/** Keeps the open page highlighted; returns the function that unsubscribes. */
export function followOpenPage(): () => void {
  markOpenPage();
  return pageStore.subscribe(({ selectedPage }, before) => {
    if (selectedPage?.id !== before.selectedPage?.id) markOpenPage();
  });
}

/** The slice of the state that one row shows. */
export function useRowState(sectionId: SectionId, pageId: string) {
  return useStore(
    sidebarStore,
    useShallow(({ markedPage, dragged, dropPlace, menu, focused }: SidebarState) => ({
      isMarked: markedPage === pageId,
      isDragged: isSameRow(dragged, pageId, sectionId),
      dropPosition: dropPlace?.pageId === pageId && dropPlace.sectionId === sectionId ? dropPlace.position : null,
      hasMenu: isSameRow(menu, pageId, sectionId),
      hasFocus: isSameRow(focused, pageId, sectionId),
    })),
  );
}

function toggled<Item>(items: ReadonlySet<Item>, item: Item): ReadonlySet<Item> {
  const changed = new Set(items);
  if (!changed.delete(item)) changed.add(item);
  return changed;
}

export const toggleSection = (id: SectionId) =>
  sidebarStore.setState(({ closedSections }) => ({ closedSections: toggled(closedSections, id) }));

export const toggleFullSection = (id: SectionId) =>
  sidebarStore.setState(({ fullSections }) => ({ fullSections: toggled(fullSections, id) }));

export const openRowMenu = (menu: RowMenuState | null) => sidebarStore.setState({ menu });

export const openDialog = (dialog: SidebarDialog | null) => sidebarStore.setState({ dialog });

export function expandRow(sectionId: SectionId, pageId: string): void {
  const { expandedRows } = sidebarStore.getState();
  sidebarStore.setState({ expandedRows: new Set(expandedRows).add(rowIdOf(sectionId, pageId)) });
}

export function collapseRow(sectionId: SectionId, pageId: string, tree: PageTree): void {
  const { expandedRows } = sidebarStore.getState();
  sidebarStore.setState({ expandedRows: withoutBranch(expandedRows, tree, sectionId, pageId) });
}

/** Shows the pages in the home database. */
function unfoldHome(): void {
  const home = findHomeDatabase(pageStore.getState().pages);
  if (home) expandRow(isPageFavorite(home) ? 'favorites' : sectionOf(home), home.id);
}

/** Unfolds the home database when it appears in the list; returns the function that unsubscribes. */
export function followHomeDatabase(): () => void {
  unfoldHome();
  return pageStore.subscribe(({ arrangement }, before) => {
    if (arrangement !== before.arrangement && !findHomeDatabase(before.arrangement)) unfoldHome();
  });
}

/** Creates a page that has no other place, and shows it in the home database. */
export function addPage(): void {
  unfoldHome();
  void createSidebarPage({ teamspaceId: null });
}

/** Creates a page inside another one and opens that one's row, so that the new page shows in the tree. */
export function addSubPage(sectionId: SectionId, parentId: string): void {
  expandRow(sectionId, parentId);
  void createSidebarPage({ parentId });
}
