import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

const COLLECT_EVERY_BYTES = 3 * 2 ** 20;

type Collect = (options?: { type: 'minor' }) => void;
let collect: Collect | undefined;

function findCollect(): Collect {
  setFlagsFromString('--expose-gc');
  return runInNewContext('gc');
}

/**
 * For code that streams a large file: call the returned function with the size of each piece that it is done with.
 * Buffers hardly fill the heap, so by itself the engine lets some 50 MB of dead ones pile up in each thread.
 * A minor collection is brief and frees what was just made; a major one is too slow for the main thread.
 */
export function createBufferCollector(type: 'minor' | 'major'): (bytes: number) => void {
  let dead = 0;
  return (bytes) => {
    dead += bytes;
    if (dead < COLLECT_EVERY_BYTES) return;
    dead = 0;
    collect ??= findCollect();
    if (type === 'minor') collect({ type });
    else collect();
  };
}
