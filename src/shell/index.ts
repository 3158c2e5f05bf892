export { PlainFrame as ProtectedRoutes } from './PlainFrame';
