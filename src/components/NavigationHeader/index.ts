export { AccountAvatar } from './AccountAvatar';
export * from './accounts';
export { MobileHeader, NavigationHeader } from './Headers';
export { UniversalSearch } from './UniversalSearch';
export { type AccountSwitch, useAccountSwitch } from './useAccountSwitch';
export { WORKSPACE_LINKS } from './workspaceLinks';
