export { PageMenuBar } from './PageMenuBar';
