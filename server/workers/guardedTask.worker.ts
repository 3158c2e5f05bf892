// The other side of `runInWorker` where the task has a process of its own: starts its thread, and watches over the memory.
import { Worker } from 'node:worker_threads';
import { createStopFlags } from './safeStop';

const CHECK_MS = 20;

export interface GuardedTask {
  /** The file that starts a task in a thread. */
  runner: string;
  file: string;
  args: unknown[];
  maxBytes: number;
}

process.once('message', ({ runner, file, args, maxBytes }: GuardedTask) => {
  const thread = new Worker(new URL(runner), { workerData: { file, args, stopFlags: createStopFlags() } });
  thread.on('message', (message) => process.send?.(message));
  // Nothing can interrupt a thread that fills its buffers, and everybody would miss the memory.
  setInterval(() => process.memoryUsage.rss() > maxBytes && process.kill(process.pid, 'SIGKILL'), CHECK_MS);
});
process.once('disconnect', () => process.exit());
