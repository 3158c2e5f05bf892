export { closeSidebarOnPhone, setSidebarOpen, useFrame, useIsPhone } from './frame/frameStore';
export { ProtectedRoutes } from './ProtectedRoutes';
export * from './pages';
export { PageContextProvider, useEditorCommands, usePageContext } from './pages/PageContext';
export { isOwnerOrAdminRole } from './routes/adminAccess';
