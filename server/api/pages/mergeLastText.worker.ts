export { mergeLastText as default } from './mergeLastText';
