import { blockIdsOf, diffBlockLists } from '../../shared/blocks/blockIdentity';
import { getIndent } from '../../shared/blocks/blocks';
import type { EditorBlock } from '../../shared/records';
import { findLists, numberListItems } from '../model/blockLists';

export interface PopupPosition {
  top: number;
  left: number;
}

/** A menu that belongs to the text of one block and follows what is typed there. */
export interface TextMenu {
  isOpen: boolean;
  blockId: string | null;
  /** Where the "/" or "@" that opened the menu stands in the text. */
  start: number;
  query: string;
  position: PopupPosition;
  /** The length of the text when Enter was pressed, if that was before the results were there; writing goes on meanwhile. */
  chosenAt: number | null;
}

const CLOSED_MENU: TextMenu = {
  isOpen: false,
  blockId: null,
  start: 0,
  query: '',
  position: { top: 0, left: 0 },
  chosenAt: null,
};

/** Whole blocks selected by a drag over the page's margin. */
export interface BlockSelection {
  anchorId: string | null;
  focusId: string | null;
  selectedIds: readonly string[];
  isDragging: boolean;
  isSelecting: boolean;
}

const NO_BLOCK_SELECTION: BlockSelection = {
  anchorId: null,
  focusId: null,
  selectedIds: [],
  isDragging: false,
  isSelecting: false,
};

export interface EditorState {
  /** As they were drawn last. The document holds them. */
  blocks: EditorBlock[];
  /** The block being edited: the only one with a text editor. */
  activeId: string | null;
  /** The block whose handle and add button are there to be used: under the pointer, or holding the focus. */
  controlsId: string | null;
  selection: BlockSelection;
  slashMenu: TextMenu;
  mentionMenu: TextMenu;
}

/** What one row draws besides its block. A row is notified only when its own view changes. */
export interface RowView {
  /** The page's own block of this id; undefined for a block inside another one. */
  block: EditorBlock | undefined;
  isActive: boolean;
  isSelected: boolean;
  hasControls: boolean;
  isSlashMenuOpen: boolean;
  isMentionMenuOpen: boolean;
  /** Its database does not exist on the server yet. */
  isPreparing: boolean;
  listIndex: number | null;
  /** Of the first item of a list: the elements of the others. */
  otherItems: string | undefined;
}

type Listener = () => void;
export type Slice = 'content' | 'order' | 'selection' | 'slashMenu' | 'mentionMenu' | 'activeId';

class Listeners<Key> {
  private readonly byKey = new Map<Key, Set<Listener>>();

  add(key: Key, listener: Listener): () => void {
    const listeners = this.byKey.get(key) ?? new Set();
    this.byKey.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.byKey.get(key) === listeners) this.byKey.delete(key);
    };
  }

  call(key: Key): void {
    for (const listener of [...(this.byKey.get(key) ?? [])]) listener();
  }
}

const hasSamePlace = (before: EditorBlock | undefined, after: EditorBlock) =>
  before !== undefined && before.type === after.type && getIndent(before) === getIndent(after);

function* findChanges<Value>(before: ReadonlyMap<string, Value>, after: ReadonlyMap<string, Value>) {
  for (const id of new Set([...before.keys(), ...after.keys()])) if (before.get(id) !== after.get(id)) yield id;
}

/**
 * What an open page shows, outside the components. Rows subscribe to themselves, the list to the order of its ids, so
 * that a key press redraws one block however long the page is.
 */
export class EditorStore {
  private state: EditorState;
  private numbers: Map<string, number>;
  private lists: Map<string, string>;
  private readonly preparingIds = new Set<string>();
  private pinnedId: string | null = null;
  private selectedIds: ReadonlySet<string> = new Set();
  private readonly byId: Map<string, EditorBlock>;
  private readonly views = new Map<string, RowView>();
  private readonly rows = new Listeners<string>();
  private readonly slices = new Listeners<Slice>();

  constructor(blocks: EditorBlock[]) {
    this.state = {
      blocks,
      activeId: null,
      controlsId: null,
      selection: NO_BLOCK_SELECTION,
      slashMenu: CLOSED_MENU,
      mentionMenu: CLOSED_MENU,
    };
    this.numbers = numberListItems(blocks);
    this.lists = findLists(blocks);
    this.byId = new Map(blocks.map((block) => [block.id, block]));
  }

  /** Takes the highlighted entry of the open text menu; set by that menu. A line break without a key asks for it. */
  chooseInMenu: () => boolean = () => false;

  get = (): EditorState => this.state;

  subscribeRow = (id: string, listener: Listener): (() => void) => this.rows.add(id, listener);
  subscribe = (slice: Slice, listener: Listener): (() => void) => this.slices.add(slice, listener);

  /** The same record until something about the row changes. */
  rowView = (id: string): RowView => {
    let view = this.views.get(id);
    if (!view) {
      const { activeId, controlsId, slashMenu, mentionMenu } = this.state;
      view = {
        block: this.byId.get(id),
        isActive: activeId === id,
        isSelected: this.selectedIds.has(id),
        hasControls: controlsId === id,
        isSlashMenuOpen: slashMenu.isOpen && slashMenu.blockId === id,
        isMentionMenuOpen: mentionMenu.isOpen && mentionMenu.blockId === id,
        isPreparing: this.preparingIds.has(id),
        listIndex: this.numbers.get(id) ?? null,
        otherItems: this.lists.get(id),
      };
      this.views.set(id, view);
    }
    return view;
  };

  /** The ids of the page's own blocks; the same list while the order stays. */
  order = (): readonly string[] => blockIdsOf(this.state.blocks);

  setBlocks(blocks: EditorBlock[]): void {
    const before = this.state.blocks;
    if (blocks === before) return;
    const { sameOrder, removed, added, changed } = diffBlockLists(before, blocks);
    this.state = { ...this.state, blocks };

    const stale = new Set<string>();
    const renumber = !sameOrder || changed.some((block) => !hasSamePlace(this.byId.get(block.id), block));
    for (const block of removed) {
      this.byId.delete(block.id);
      stale.add(block.id);
    }
    for (const block of [...added, ...changed]) {
      this.byId.set(block.id, block);
      stale.add(block.id);
    }
    if (renumber) {
      const [numbers, lists] = [numberListItems(blocks), findLists(blocks)];
      for (const id of findChanges(this.numbers, numbers)) stale.add(id);
      for (const id of findChanges(this.lists, lists)) stale.add(id);
      this.numbers = numbers;
      this.lists = lists;
    }
    this.refreshRows(stale);
    if (!sameOrder) this.slices.call('order');
    this.slices.call('content');
  }

  setActive(activeId: string | null): void {
    const before = this.state.activeId;
    if (activeId === before) return;
    this.state = { ...this.state, activeId };
    this.refreshRows([before, activeId]);
    this.slices.call('activeId');
  }

  setControls(controlsId: string | null): void {
    const before = this.state.controlsId;
    if (controlsId === before || this.pinnedId !== null) return;
    this.state = { ...this.state, controlsId };
    this.refreshRows([before, controlsId]);
  }

  /** Holds the controls at a block while its menu is open or it is being moved. */
  pinControls(pinnedId: string | null): void {
    this.pinnedId = null;
    if (pinnedId !== null) this.setControls(pinnedId);
    this.pinnedId = pinnedId;
  }

  setPreparing(id: string, isPreparing: boolean): void {
    if (isPreparing) this.preparingIds.add(id);
    else this.preparingIds.delete(id);
    this.refreshRows([id]);
  }

  setSelection(selection: BlockSelection): void {
    const before = this.state.selection;
    if (selection === before) return;
    this.state = { ...this.state, selection };
    const was = this.selectedIds;
    this.selectedIds = new Set(selection.selectedIds);
    const ids = [...was, ...this.selectedIds];
    this.refreshRows(ids.filter((id) => was.has(id) !== this.selectedIds.has(id)));
    this.slices.call('selection');
  }

  clearBlockSelection(): void {
    this.setSelection(NO_BLOCK_SELECTION);
  }

  setMenu(menu: 'slashMenu' | 'mentionMenu', changes: Partial<TextMenu>): void {
    const before = this.state[menu];
    const next = { ...before, ...changes };
    const isSame = (['isOpen', 'blockId', 'query', 'chosenAt'] as const).every((key) => next[key] === before[key]);
    if (isSame) return;
    this.state = { ...this.state, [menu]: next };
    if (next.isOpen !== before.isOpen || next.blockId !== before.blockId) {
      this.refreshRows([before.blockId, next.blockId]);
    }
    this.slices.call(menu);
  }

  closeMenu(menu: 'slashMenu' | 'mentionMenu'): void {
    this.setMenu(menu, { isOpen: false, blockId: null, query: '', chosenAt: null });
  }

  private refreshRows(ids: Iterable<string | null>): void {
    const changed = [...new Set(ids)].filter((id) => id !== null);
    for (const id of changed) this.views.delete(id);
    for (const id of changed) this.rows.call(id);
  }
}
