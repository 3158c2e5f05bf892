const PASSAGE_LENGTH = 1200;
/** Passages overlap, so that a sentence on a border is whole in one of them. */
const OVERLAP = 150;
const BREAKS = ['\n\n', '\n', '. ', ' '];

/** Cuts a text into passages for searching, at the strongest break in the second half of each. */
export function splitIntoPassages(source: string): string[] {
  const text = source.replace(/\r\n?/g, '\n').replace(/[ \t]+/g, ' ');
  const passages: string[] = [];
  for (let start = 0; start < text.length; ) {
    const window = text.slice(start, start + PASSAGE_LENGTH);
    const isLast = start + PASSAGE_LENGTH >= text.length;
    const cut = BREAKS.map((mark) => window.lastIndexOf(mark)).find((at) => at > PASSAGE_LENGTH / 2);
    const passage = isLast || cut === undefined ? window : window.slice(0, cut + 1);
    if (passage.trim()) passages.push(passage.trim());
    if (isLast) break;
    start += passage.length - OVERLAP + passage.slice(-OVERLAP).search(/\s/) + 1;
  }
  return passages;
}
