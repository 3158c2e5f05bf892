/*
 * Generates text of any length without randomness, so runs can be compared. makeBlocks and
 * makeTexts share the same sentences, so block 12 and text 12 read alike.
 */
import type { EditorBlock } from '../../src/shared/records';

const WORDS = (
  'the page holds notes that grew over years of work on ideas people places and plans which nobody wanted to lose ' +
  'while writing went on every day with lists tasks quotes and small sketches between longer thoughts about time'
).split(' ');

/** About twenty words each, the same in every run. */
const SENTENCES = Array.from({ length: 60 }, (_, at) =>
  Array.from({ length: 16 + (at % 9) }, (_word, word) => WORDS[(at * 7 + word * 3) % WORDS.length]).join(' '),
);

/**
 * Sentences repeat after 60, but the number in front keeps the lines distinct: 61 starts with "61:
 * " and reuses sentence 1.
 */
const sentence = (at: number) => `${at}: ${SENTENCES[at % SENTENCES.length]}.`;

const TYPES = ['paragraph', 'paragraph', 'bulleted-list', 'paragraph', 'numbered-list', 'to_do', 'paragraph', 'quote'];

export function makeBlocks(count: number): EditorBlock[] {
  return Array.from({ length: count }, (_, at) => {
    const text = sentence(at);
    // Blocks 0, 40, 80 and so on are headings; block 42 takes entry 42 % 8 = 2, a bulleted list.
    const type = at % 40 === 0 ? 'heading-2' : (TYPES[at % TYPES.length] ?? 'paragraph');
    // Every fifth block is cut in half, with the second half bold, so that some blocks hold more
    // than one text node.
    const split = Math.floor(text.length / 2);
    const children =
      at % 5 === 0 ? [{ text: text.slice(0, split) }, { text: text.slice(split), bold: true }] : [{ text }];
    return { id: `block-${at}`, type, children };
  });
}

export const makeTexts = (count: number): string[] => Array.from({ length: count }, (_, at) => sentence(at));
