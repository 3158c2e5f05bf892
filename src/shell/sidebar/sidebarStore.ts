import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import type { PageTree, SectionId } from '../pages';
import type { DropPlace } from './dropPlaces';
import { rowIdOf, withoutBranch } from './treeRows';

/** The menu of a line stands beside the button that opened it. */
export interface RowMenuState {
  rowId: string;
  pageId: string;
  anchor: HTMLElement;
}

export type SidebarDialog = { kind: 'move' | 'trash'; pageId: string } | { kind: 'teamspace' };

interface SidebarState {
  closedSections: ReadonlySet<SectionId>;
  fullSections: ReadonlySet<SectionId>;
  expandedRows: ReadonlySet<string>;
  /** The line that the keys are on; it stays drawn wherever the list is scrolled to. */
  focusedRow: string | null;
  /** `grip`: where on its line the page was taken. */
  dragged: { rowId: string; pageId: string; sectionId: SectionId; grip: { x: number; y: number } } | null;
  dropPlace: DropPlace | null;
  menu: RowMenuState | null;
  dialog: SidebarDialog | null;
}

const EMPTY: SidebarState = {
  closedSections: new Set(),
  fullSections: new Set(),
  expandedRows: new Set(),
  focusedRow: null,
  dragged: null,
  dropPlace: null,
  menu: null,
  dialog: null,
};

/** How the sidebar looks at the moment. Each line reads only what concerns it. */
export const sidebarStore = createStore<SidebarState>(() => EMPTY);

registerAccountCache(() => sidebarStore.setState(EMPTY, true));

export const useSidebar = <Value>(select: (state: SidebarState) => Value): Value => useStore(sidebarStore, select);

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
