import { parentPort } from 'node:worker_threads';
import type { WorkerMessage } from './runInWorker';

/** Inside a function that `runInWorker` runs: passes a value to the caller's `onProgress`. */
export function reportProgress(progress: unknown): void {
  parentPort?.postMessage({ kind: 'progress', progress } satisfies WorkerMessage<never>);
}
