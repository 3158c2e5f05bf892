export { setSidebarOpen, useFrame } from './frame/frameStore';
export { ProtectedRoutes } from './ProtectedRoutes';
export { openPage, usePages } from './pages';
