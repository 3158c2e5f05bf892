/*
 * Node aborts the whole process when a thread is terminated between creating and initializing a zlib handle, and
 * imports and PDFs create thousands of them. So a thread is never terminated inside a call of zlib.
 */
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Worker } from 'node:worker_threads';
import zlib from 'node:zlib';

const STOPPING = 0;
const IN_ZLIB = 1;

/** Shared by a thread and whoever stops it. */
export const createStopFlags = () => new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));

/** The thread's side. It replaces the module's functions, so that it also holds for the calls that packages make. */
export function guardZlib(flags: Int32Array): void {
  for (const [name, original] of Object.entries(zlib)) {
    if (typeof original !== 'function' || !/^(create|deflate|inflate|gzip|gunzip|unzip|brotli)/.test(name)) continue;
    const value = (...args: unknown[]) => {
      Atomics.store(flags, IN_ZLIB, 1);
      try {
        if (Atomics.load(flags, STOPPING) === 0) return Reflect.apply(original, zlib, args);
      } finally {
        Atomics.store(flags, IN_ZLIB, 0);
      }
      // Sleeps until the thread is terminated.
      Atomics.wait(flags, STOPPING, 1);
    };
    Object.defineProperty(zlib, name, { value });
  }
  syncBuiltinESMExports();
}

export async function stopSafely(worker: Worker, flags: Int32Array): Promise<void> {
  Atomics.store(flags, STOPPING, 1);
  // A thread that has ended by itself has no id.
  while (Atomics.load(flags, IN_ZLIB) === 1 && worker.threadId !== -1) await sleep(1);
  await worker.terminate();
}
