export {
  createPageAt,
  duplicatePage,
  handleMovePage,
  handlePageUpdate,
  handleToggleFavorite,
  mayTrashPage,
  movePageTo,
  movePageToTrash,
  openPage,
} from './pageActions';
export { isPageFavorite } from './pageMarks';
export {
  type DropPosition,
  isPageInside,
  type PageMove,
} from './pageOrder';
export { collectDescendantIds } from './pageRules';
export { findPage, pageStore } from './pageStore';
export type { PageTree, SectionId } from './pageTree';
export {
  useBreadcrumbs,
  usePage,
  usePages,
  usePagesStatus,
  usePageTree,
  useSelectedPage,
  useTeamspaces,
} from './usePages';
export { notify } from './workspaceNotices';
export { refreshWorkspace } from './workspaceSync';
