export { toPdf as default } from './pdf';
