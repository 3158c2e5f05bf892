import './editor.css';

export { readPageAppearance } from './colors/colors';
export { EditorColorPanel } from './colors/EditorColorPanel';
export type { EditorCommands, EditorPageContext } from './page/notionPageProps';
export { NotionWorkspace } from './workspace/NotionWorkspace';
export { SaveStatus } from './workspace/SaveStatus';
