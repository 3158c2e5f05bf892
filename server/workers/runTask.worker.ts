// The thread's side of `runInWorker`.
import { parentPort, workerData } from 'node:worker_threads';
import type { WorkerMessage } from './runInWorker';
import { guardZlib } from './safeStop';

const post = (message: WorkerMessage<unknown>) => parentPort?.postMessage(message);

guardZlib(workerData.stopFlags);

try {
  const { default: task } = await import(workerData.file);
  post({ kind: 'result', result: await task(...workerData.args) });
} catch (thrown) {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  const { name, message, stack } = error;
  post({ kind: 'error', error: { name, message, stack, code: Reflect.get(error, 'code') } });
}
