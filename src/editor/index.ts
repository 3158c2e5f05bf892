/*
 * Exports the workspace, the save status and the command types, and loads the color panel on
 * demand.
 */
import './editor.css';

export type { EditorCommands, RegisterEditorCommands } from './page/notionPageProps';
export { NotionWorkspace } from './workspace/NotionWorkspace';
export { SaveStatus } from './workspace/SaveStatus';

export const loadEditorColorPanel = async () => (await import('./colors/EditorColorPanel')).EditorColorPanel;
