import type { EditorBlock } from '../../shared/records';

/** "a b:new" stands for two paragraphs, the second with another text than its id. */
export const readParagraphs = (page: string): EditorBlock[] =>
  page
    .split(' ')
    .filter((entry) => entry !== '')
    .map((entry) => {
      const [id = '', text = id] = entry.split(':');
      return { id, type: 'paragraph', children: [{ text }] };
    });
