export { describePage as default } from './describePage';
