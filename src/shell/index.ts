export { ProtectedRoutes } from './ProtectedRoutes';
