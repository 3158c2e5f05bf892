import { createContext, type ReactNode, use, useCallback, useSyncExternalStore } from 'react';
import type { EditorBlock, PageRecord } from '../../shared/records';
import type { PageAction } from '../model/slashCommands';
import type { BlockOperations, MentionItem } from './blockOperations';
import type { EditorState, PopupPosition, RowView, Slice } from './editorStore';
import type { PageEditor } from './pageEditor';

export interface RowOpenOptions {
  openMode?: string;
  viewId?: string;
  [key: string]: unknown;
}

/** A database row as its view knows it. */
export interface OpenedRow {
  id?: string;
  [key: string]: unknown;
}

export type RowOpener = (event: unknown, row: OpenedRow, options?: RowOpenOptions) => void;

export interface DatabaseSlotProps {
  data: EditorBlock;
  onChange: (changes: Partial<EditorBlock>) => void;
  isActive: boolean;
  userId: string;
  onRowClick: RowOpener;
}

export interface MentionSlotProps {
  pageId: string | undefined;
  query: string;
  /** In page coordinates. */
  position: PopupPosition;
  /** Enter was pressed before there were results. */
  isChoosing: boolean;
  onSelect: (item: MentionItem) => void;
  /** Nothing was found for that Enter. */
  onNothing: () => void;
  onClose: () => void;
}

export interface BlockSlotProps {
  data: EditorBlock;
  onChange: (changes: Partial<EditorBlock>) => void;
  isActive: boolean;
  onFocus: () => void;
  readOnly: boolean;
  userId: string;
  /** Draws blocks that stand inside this one. */
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

export type PageCommand = (blockId: string | null, context: EditorContextValue) => void;

/** What other areas draw and do inside a page. */
export interface EditorSlots {
  /** Slash commands that make no block. */
  commands?: Partial<Record<PageAction, PageCommand>>;
  renderDatabase?: (props: DatabaseSlotProps) => ReactNode;
  renderMentionMenu?: (props: MentionSlotProps) => ReactNode;
  /** Told after a mention was written into a block. */
  onMention?: (blockId: string, item: MentionItem, context: EditorContextValue) => void;
  /** Components for further block types, by type name. */
  renderBlock?: Readonly<Record<string, (props: BlockSlotProps) => ReactNode>>;
}

/** The open page for everything drawn in it. The record never changes while the page is open. */
export interface EditorContextValue {
  editor: PageEditor;
  operations: BlockOperations;
  slots: () => EditorSlots;
  page: () => PageRecord | null;
  userId: () => string;
  handleRowClick: RowOpener;
  /** Announces a message to screen readers. */
  announce: (message: string) => void;
}

export const EditorContext = createContext<EditorContextValue | null>(null);

export function useEditor(): EditorContextValue {
  const value = use(EditorContext);
  if (!value) throw new Error('This part of the page editor needs the page around it.');
  return value;
}

/** What a block is drawn on and whether it may be changed; the same for the whole page. */
export interface PageLook {
  readOnly: boolean;
  isDarkMode: boolean;
  /** The page's own background color, if it has one. */
  pageBackground: unknown;
}

export const PageLookContext = createContext<PageLook>({ readOnly: false, isDarkMode: false, pageBackground: null });

/** The page's title as it is typed. */
export const PageTitleContext = createContext('');

/** A value read from what the open page shows, looked at again whenever that part changes. */
export function useEditorState<Value>(part: Slice, read: (state: EditorState) => Value): Value {
  const { store } = useEditor().editor;
  const subscribe = useCallback((listener: () => void) => store.subscribe(part, listener), [store, part]);
  return useSyncExternalStore(subscribe, () => read(store.get()));
}

export function useRowView(id: string): RowView {
  const { store } = useEditor().editor;
  const subscribe = useCallback((listener: () => void) => store.subscribeRow(id, listener), [store, id]);
  return useSyncExternalStore(subscribe, () => store.rowView(id));
}
