// The thread's side of `runInWorker`.
import { parentPort, workerData } from 'node:worker_threads';
import { movableMemory } from './movableMemory';
import type { WorkerMessage } from './runInWorker';
import { guardZlib } from './safeStop';

const post = (message: WorkerMessage<unknown>, moved?: ArrayBuffer[]) => parentPort?.postMessage(message, moved);

// Comes before the import of the task, so that zlib calls made while its modules load are guarded
// too.
guardZlib(workerData.stopFlags);

try {
  const { default: task } = await import(workerData.file);
  const result: unknown = await task(...workerData.args);
  // Only a result that is itself a Uint8Array is offered for moving, not one nested in an object.
  post({ kind: 'result', result }, movableMemory(result instanceof Uint8Array ? [result] : []));
} catch (thrown) {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  const { name, message, stack } = error;
  // Sent as plain fields, because cloning an Error would drop its `code`.
  post({ kind: 'error', error: { name, message, stack, code: Reflect.get(error, 'code') } });
}
