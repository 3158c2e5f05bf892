/*
 * Checks that chunking a changed list of ids again keeps the records of the chunks that the change
 * does not touch. The tests share `start` and the key counter, so a new key never repeats an
 * earlier one and a kept chunk is told by its identity.
 */
import { describe, expect, it } from 'vitest';
import { type BlockChunk, chunkBlocks } from './blockChunks';

describe('chunks of a long page', () => {
  const ids = Array.from({ length: 400 }, (_, at) => `${at}`);
  let key = 0;
  const chunk = (previous: BlockChunk[], next: string[]) => chunkBlocks(previous, next, () => `k${key++}`);
  const start = chunk([], ids);

  // The 400 ids start as ten chunks of 40. An id inserted at 200 falls between two whole chunks,
  // so the fifth takes it in and holds 41.
  it.each([
    ['an insertion', ids.toSpliced(200, 0, 'new'), 1],
    ['a deletion', ids.toSpliced(200, 1), 1],
    ['a move within reach', ids.toSpliced(200, 1).toSpliced(205, 0, '200'), 1],
    ['an addition at the end', [...ids, 'new'], 1],
    ['a deletion at the start', ids.slice(1), 1],
  ])('all stay the same but one after %s', (_name, next, changed) => {
    const result = chunk(start, next);
    expect(result.flatMap((entry) => entry.ids)).toEqual(next);
    expect(result.filter((entry) => !start.includes(entry))).toHaveLength(changed);
    expect(new Set(result.map((entry) => entry.key)).size).toBe(result.length);
  });

  it('fill up before another one begins', () => {
    let chunks = chunk([], ['0']);
    for (let count = 2; count <= 30; count += 1) chunks = chunk(chunks, ids.slice(0, count));
    expect(chunks).toHaveLength(1);
  });

  it('keep every block in order through any changes', () => {
    let chunks = start;
    let page = ids;
    for (let step = 0; step < 500; step += 1) {
      const at = (step * 7919) % page.length;
      const moved = page[at] ?? '';
      page =
        step % 3 === 0
          ? page.toSpliced(at, 1)
          : step % 3 === 1
            ? page.toSpliced(at, 0, `n${step}`)
            : [moved, ...page.toSpliced(at, 1)];
      chunks = chunk(chunks, page);
      expect(chunks.flatMap((entry) => entry.ids)).toEqual(page);
    }
    // A chunk may grow to 80, twice the chunk size, before it is cut into pieces of at most 40.
    expect(Math.max(...chunks.map((entry) => entry.ids.length))).toBeLessThanOrEqual(80);
  });
});
