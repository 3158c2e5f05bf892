export { MobileHeader, NavigationHeader } from './Headers';
export { UniversalSearch } from './UniversalSearch';
export { WORKSPACE_LINKS } from './workspaceLinks';
