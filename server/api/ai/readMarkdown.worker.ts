export { markdownToBlocks as default } from '../../../src/shared/markdownBlocks';
