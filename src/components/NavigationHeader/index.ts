export { MobileHeader, NavigationHeader } from './Headers';
