import { markdownToBlocks } from '../../../src/shared/markdownBlocks';

export default (markdown: string) => markdownToBlocks(markdown);
