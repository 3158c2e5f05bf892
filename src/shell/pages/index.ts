export { getCoverInfo, isValidCover, normalizeHexColor } from './coverRules';
export { HOME_DATABASE_REFUSAL, isHomeDatabase } from './homeDatabase';
export {
  addPage,
  createPage,
  createPageAt,
  dropPage,
  duplicatePage,
  mayTrashPage,
  movePage,
  movePageTo,
  openPage,
  selectPage,
  toggleFavorite,
  trashPage,
  updatePage,
} from './pageActions';
export { getLastOpenedAt, getRecentPages, isPageFavorite } from './pageMarks';
export {
  compareSiblingOrder,
  type DropAction,
  type DropPosition,
  isPageInside,
  type PageMove,
} from './pageOrder';
export {
  collectDescendantIds,
  getPageWidthMode,
  isPageContentMeaningful,
} from './pageRules';
export { findPage, type PagesState, pageStore } from './pageStore';
export { type PageTree, SECTION_LIMIT, type SectionId } from './pageTree';
export {
  type PagesStatus,
  useBreadcrumbs,
  useIsSelected,
  usePage,
  usePages,
  usePagesStatus,
  usePageTree,
  useSelectedPage,
  useTeamspaces,
} from './usePages';
export { notify } from './workspaceNotices';
export { refreshWorkspace } from './workspaceSync';
