import { sameIds } from '../../shared/blocks/blockIdentity';

/** A run of neighboring blocks that is laid out and drawn as one. */
export interface BlockChunk {
  key: string;
  ids: readonly string[];
}

export const CHUNK_SIZE = 40;

function cut(ids: readonly string[], makeKey: () => string): BlockChunk[] {
  const count = Math.max(1, Math.ceil(ids.length / CHUNK_SIZE));
  const size = Math.ceil(ids.length / count);
  return Array.from({ length: count }, (_, at) => ({ key: makeKey(), ids: ids.slice(at * size, (at + 1) * size) }));
}

/**
 * The page's blocks in chunks. After a change only the chunks that it touches are new records, so that inserting a
 * block in a long page redraws its chunk and nothing else.
 */
export function chunkBlocks(
  previous: readonly BlockChunk[],
  ids: readonly string[],
  makeKey: () => string,
): BlockChunk[] {
  const first: BlockChunk[] = [];
  let from = 0;
  for (const chunk of previous) {
    const end = from + chunk.ids.length;
    if (chunk.ids.length === 0 || !sameIds(chunk.ids, ids.slice(from, end))) break;
    first.push(chunk);
    from = end;
  }
  const last: BlockChunk[] = [];
  let to = ids.length;
  for (const chunk of previous.slice(first.length).toReversed()) {
    const start = to - chunk.ids.length;
    if (start < from || chunk.ids.length === 0 || !sameIds(chunk.ids, ids.slice(start, to))) break;
    last.unshift(chunk);
    to = start;
  }
  const changed = ids.slice(from, to);
  if (changed.length === 0) return [...first, ...last];
  const old = previous.slice(first.length, previous.length - last.length);
  // What was written between two chunks belongs to the one before it.
  const before = old.length === 0 ? first.pop() : undefined;
  const middleIds = before ? [...before.ids, ...changed] : changed;
  const only = before ?? (old.length === 1 ? old[0] : undefined);
  // A block that moves from one chunk to the next leaves the others on the screen as they are.
  const keys = old.map(({ key }) => key);
  const middle =
    only && middleIds.length <= 2 * CHUNK_SIZE
      ? [{ key: only.key, ids: middleIds }]
      : cut(middleIds, () => keys.shift() ?? makeKey());
  return [...first, ...middle, ...last];
}
