import './editor.css';

export type { BlockComponentProps } from './blocks/blockProps';
export * from './colours/colours';
export { EditorColorPanel, type EditorColorPanelProps } from './colours/EditorColorPanel';
export type {
  BlockSlotProps,
  DatabaseSlotProps,
  EditorSlots,
  MentionSlotProps,
  OpenedRow,
  RowOpener,
  RowOpenOptions,
} from './page/EditorContext';
export { useEditor } from './page/EditorContext';
export { NotionPage } from './page/NotionPage';
export type {
  EditorCommands,
  EditorPageContext,
  NotionPageProps,
  PageChrome,
  PageSlots,
} from './page/notionPageProps';
export { hasSmallText, isPageLocked, pageIconOf, pageWidthMode } from './page/pageFlags';
export type { PageServices } from './page/pageServices';
export { useSaveState } from './page/useSaveState';
export { NotionWorkspace, type NotionWorkspaceProps } from './workspace/NotionWorkspace';
