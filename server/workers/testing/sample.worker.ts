/*
 * Acts out, by name, how a task can end or hang: an answer, an error with a code, a bare loop,
 * growing memory or endless calls of zlib.
 */
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { reportProgress } from '../reportProgress';

export default function sample(behavior: 'answer' | 'fail' | 'spin' | 'grow' | 'buffers' | 'inflate'): string {
  if (behavior === 'fail') throw Object.assign(new Error('No such page.'), { code: 'missing' });
  if (behavior === 'inflate') {
    const packed = deflateRawSync('words');
    reportProgress(0);
    for (;;) inflateRawSync(packed);
  }
  const hoard: unknown[] = [];
  while (behavior !== 'answer') {
    if (behavior === 'grow') hoard.push({ index: hoard.length });
    // Stops at 1000 buffers of 1 MiB, then keeps spinning.
    if (behavior === 'buffers' && hoard.length < 1000) hoard.push(Buffer.alloc(2 ** 20, 1));
  }
  reportProgress(50);
  return 'done';
}
