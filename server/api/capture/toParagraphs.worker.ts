export { toParagraphs as default } from './paragraphs';
