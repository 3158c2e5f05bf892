export { findHomeDatabase, isHomeDatabase } from './homeDatabase';
export {
  changePage,
  createSidebarPage,
  duplicatePage,
  expectName,
  handleMovePage,
  handleToggleFavorite,
  mayTrashPage,
  movePageFromDialog,
  movePageToTrash,
  openNewPage,
  openPage,
} from './pageActions';
export { isPageFavorite } from './pageMarks';
export {
  collectDescendantIds,
  isDescendantOrSelf,
  moveRefusal,
  type PageMoveAction,
  type SidebarDropPosition,
} from './pageOrder';
export { findPage, pageStore } from './pageStore';
export { type PageTree, type SectionId, sectionOf } from './pageTree';
export {
  useBreadcrumbs,
  useLacksTeamspaces,
  usePage,
  usePages,
  usePagesStatus,
  usePageTree,
  useSelectedPage,
  useTeamspaces,
} from './usePages';
export { notify } from './workspaceNotices';
export { refreshWorkspace } from './workspaceSync';
