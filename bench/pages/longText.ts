import type { EditorBlock } from '../../src/data/records';

const WORDS = (
  'the page holds notes that grew over years of work on ideas people places and plans which nobody wanted to lose ' +
  'while writing went on every day with lists tasks quotes and small sketches between longer thoughts about time'
).split(' ');

/** About twenty words a block, the same in every run. */
function sentence(at: number): string {
  const words = Array.from({ length: 16 + (at % 9) }, (_, word) => WORDS[(at * 7 + word * 3) % WORDS.length]);
  return `${at}: ${words.join(' ')}.`;
}

const TYPES = ['paragraph', 'paragraph', 'bulleted-list', 'paragraph', 'numbered-list', 'to_do', 'paragraph', 'quote'];

export function makeBlocks(count: number): EditorBlock[] {
  return Array.from({ length: count }, (_, at) => {
    const text = sentence(at);
    const type = at % 40 === 0 ? 'heading-2' : (TYPES[at % TYPES.length] ?? 'paragraph');
    const split = Math.floor(text.length / 2);
    const children =
      at % 5 === 0 ? [{ text: text.slice(0, split) }, { text: text.slice(split), bold: true }] : [{ text }];
    return { id: `block-${at}`, type: type === 'heading-2' ? type : type, children };
  });
}

export const makeTexts = (count: number): string[] => Array.from({ length: count }, (_, at) => sentence(at));
