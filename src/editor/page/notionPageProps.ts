import type { ReactNode } from 'react';
import type { PageDocument } from '../../data/pages/pageDocument';
import type { ColorToken } from '../../shared/contentColors';
import type { JsonRecord, PageIcon, PageRecord } from '../../shared/records';
import type { EditorSlots, OpenedRow, RowOpener } from './EditorContext';
import type { NoticeType } from './pageEditor';
import type { SaveStateSource } from './useSaveState';

/** What the page menu, outside the editor, can ask of it. */
export interface EditorCommands {
  undo: () => boolean;
  redo: () => boolean;
  /** Whether these would change anything. What is done in a database has no steps. */
  hasStep: (direction: 'undo' | 'redo') => boolean;
  insertTableOfContents: () => boolean;
  setPageBackground: (color: ColorToken | null) => boolean;
  /** For the bar above the page, which says how the saving stands. */
  saveQueue: SaveStateSource;
}

/** Hands the editor's commands to the menu above it. Returns the function that unregisters them. */
export type RegisterEditorCommands = (commands: EditorCommands) => () => void;

/** The open page for what other areas draw around its blocks. */
export interface PageChrome {
  page: PageRecord;
  userId: string;
  title: string;
  description: string;
  icon: PageIcon | null;
  isLocked: boolean;
  /** Set on a database row. */
  rowDatabaseId: string | null;
  /** Someone has put something into the page besides its title. */
  hasContent: boolean;
  changeTitle: (title: string) => void;
  changeDescription: (description: string) => void;
  changeIcon: (icon: PageIcon | null) => void;
  /** Changes the given fields of the cover; null removes it. */
  changeCover: (change: JsonRecord | null) => void;
  changeMetadata: PageDocument['changeMetadata'];
  changeProperties: (properties: JsonRecord) => void;
  flushQueue: () => Promise<boolean>;
  /** With the name selected that it may have, so that typing replaces it. */
  focusTitle: () => void;
  /** `isNew`: from the first name of a new page. */
  focusFirstBlock: (isNew?: boolean) => void;
  /** Puts text that was typed before the page was there into it, and the caret behind it. */
  beginWith: (lines: readonly string[]) => void;
}

export interface PageSlots extends EditorSlots {
  /** Above the blocks: cover and icon, title, description, a row's properties. */
  renderTop?: (chrome: PageChrome) => ReactNode;
  /** Offered on an empty page until someone writes in it. */
  renderStarter?: (chrome: PageChrome) => ReactNode;
  /** Panels and dialogs beside the page. */
  renderPanels?: (chrome: PageChrome) => ReactNode;
}

export interface NotionPageProps {
  /** The open page. Another one needs another editor: give it the page's id as its key. */
  document: PageDocument;
  userId: string;
  onRequestPageCreation?: (blockId: string | null) => void;
  onPageSelect?: (page: OpenedRow) => void;
  onDatabaseRowOpen?: RowOpener;
  showNotification?: (notice: { type: NoticeType; message: string; until?: Promise<unknown> }) => void;
  registerEditorCommands?: RegisterEditorCommands;
  slots?: PageSlots;
}
