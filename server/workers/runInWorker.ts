import { fork } from 'node:child_process';
import type { EventEmitter } from 'node:events';
import { Worker } from 'node:worker_threads';
import { workerFile } from '../builtFiles';
import { ConcurrencyLimit } from '../shares/waiting';
import type { GuardedTask } from './guardedTask.worker';
import { movableMemory } from './movableMemory';
import { createStopFlags, stopSafely } from './safeStop';

/** The work passed its deadline or its memory limit, and its thread was ended. */
export class WorkerLimitError extends Error {
  override name = 'WorkerLimitError';
}

export interface WorkerOptions {
  /** Whose work it is. */
  userId: string;
  /** Counted from the start of the thread, not from the call. */
  timeoutMs: number;
  /** How long it may go on without progress. */
  silenceMs?: number;
  /** The most heap that the thread may use; 1 GB unless given. */
  memoryMb?: number;
  /**
   * For files that may unpack to any size: the thread gets a process of its own, and the limit holds for all of its
   * memory. The heap has no buffers in it.
   */
  ownProcess?: boolean;
  /** The room for new objects. A small one is collected more often, and keeps the thread small. */
  youngMemoryMb?: number;
  signal?: AbortSignal;
  /** Bytes among the arguments that nobody needs here afterwards. They move to the thread instead of being copied. */
  handedOver?: Uint8Array[];
  /** Gets what the function passes to `reportProgress`. */
  onProgress?: (progress: unknown) => void;
}

export type WorkerMessage<Result> =
  | { kind: 'progress'; progress: unknown }
  | { kind: 'result'; result: Result }
  | { kind: 'error'; error: { name: string; message: string; stack?: string; code?: unknown } };

const MEMORY_MB = 1024;

/** Work can take minutes, so no account gets every thread. */
const threads = new ConcurrencyLimit({ all: 4, ofAccount: 2 });
/** One thread is always left for work that ends soon, such as an export of a page. */
const longThreads = new ConcurrencyLimit({ all: 3, ofAccount: 2 });
const SOON_MS = 5 * 60_000;

/**
 * Runs the default export of `<name>.worker.ts` in a thread of its own, so that no request waits for it. Arguments and
 * result are copied; of an error, `name`, `message` and `code` arrive.
 *
 *     import type readPdf from './readPdf.worker';
 *     const text = await runInWorker<typeof readPdf>('readPdf', [path], { userId, timeoutMs: 60_000 });
 */
export function runInWorker<Task extends (...args: never[]) => unknown>(
  name: string,
  args: Parameters<Task>,
  options: WorkerOptions,
): Promise<Awaited<ReturnType<Task>>> {
  const { userId } = options;
  const start = () => {
    options.signal?.throwIfAborted();
    return runThread<Awaited<ReturnType<Task>>>(name, args, options);
  };
  const startInTurn = () => threads.run(start, userId);
  return options.timeoutMs > SOON_MS ? longThreads.run(startInTurn, userId) : startInTurn();
}

/** What runs a task, and how it is ended. */
interface Runner {
  events: EventEmitter;
  stop(): Promise<void>;
}

function startThread(name: string, args: unknown[], options: WorkerOptions): Runner {
  const stopFlags = createStopFlags();
  const worker = new Worker(workerFile('runTask'), {
    workerData: { file: workerFile(name).href, args, stopFlags },
    transferList: movableMemory(options.handedOver ?? []),
    resourceLimits: {
      maxOldGenerationSizeMb: options.memoryMb ?? MEMORY_MB,
      maxYoungGenerationSizeMb: options.youngMemoryMb,
    },
  });
  return { events: worker, stop: () => stopSafely(worker, stopFlags) };
}

function startProcess(name: string, args: unknown[], { memoryMb = MEMORY_MB }: WorkerOptions): Runner {
  // It reads what strangers made, and needs none of the server's settings.
  const child = fork(workerFile('guardedTask'), [], {
    serialization: 'advanced',
    env: {},
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  const [runner, file] = [workerFile('runTask').href, workerFile(name).href];
  child.send({ runner, file, args, maxBytes: memoryMb * 2 ** 20 } satisfies GuardedTask);
  return { events: child, stop: async () => void child.kill('SIGKILL') };
}

function runThread<Result>(name: string, args: unknown[], options: WorkerOptions): Promise<Result> {
  const { timeoutMs, silenceMs = timeoutMs, signal } = options;
  const runner = (options.ownProcess ? startProcess : startThread)(name, args, options);
  const { promise, abort } = watch<Result>(runner.events, (progress) => {
    silence.refresh();
    options.onProgress?.(progress);
  });
  const giveUp = () => abort(new WorkerLimitError('This took too long and was stopped.'));
  const timer = setTimeout(giveUp, timeoutMs);
  const silence = setTimeout(giveUp, silenceMs);
  const onAbort = () => abort(signal?.reason);
  signal?.addEventListener('abort', onAbort);
  return promise.finally(() => {
    clearTimeout(timer);
    clearTimeout(silence);
    signal?.removeEventListener('abort', onAbort);
    return runner.stop();
  });
}

function watch<Result>(runner: EventEmitter, onProgress: (progress: unknown) => void) {
  let abort: (reason: unknown) => void = () => {};
  const promise = new Promise<Result>((resolve, reject) => {
    abort = reject;
    runner.on('message', (message: WorkerMessage<Result>) => {
      if (message.kind === 'progress') onProgress(message.progress);
      else if (message.kind === 'result') resolve(message.result);
      else reject(Object.assign(new Error(), message.error));
    });
    const outOfMemory = () => new WorkerLimitError('This needs too much memory and was stopped.');
    runner.on('error', (error: NodeJS.ErrnoException) =>
      reject(error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? outOfMemory() : error),
    );
    runner.on('exit', (_code, signal?: NodeJS.Signals) =>
      reject(signal === 'SIGKILL' ? outOfMemory() : new Error('The worker ended without a result.')),
    );
  });
  return { promise, abort };
}
