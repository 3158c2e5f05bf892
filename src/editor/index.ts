import './editor.css';

export { readPageAppearance } from './colours/colours';
export { EditorColorPanel } from './colours/EditorColorPanel';
export type { EditorCommands, EditorPageContext } from './page/notionPageProps';
export { NotionWorkspace } from './workspace/NotionWorkspace';
