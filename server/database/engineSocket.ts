import { Duplex } from 'node:stream';
import { Worker } from 'node:worker_threads';
import { workerFile } from '../builtFiles';
import { interruptStatement, type SharedEngine } from './engineInterrupt';

/** Room enough that PostgreSQL's own check of its stack refuses deep nesting before the thread's stack overflows. */
const STACK_MEGABYTES = 64;

/**
 * What the driver takes for a connection to a server: the embedded engine in a worker thread. Connecting opens the
 * database folder, and destroying the socket ends the thread, whatever it is doing.
 */
export class EngineSocket extends Duplex {
  /** Resolves when the thread has let go of the folder. */
  readonly ended: Promise<void>;
  #worker: Worker | undefined;
  #markEnded = () => {};

  constructor(
    private readonly folder: string,
    private readonly shared: SharedEngine,
    /** Two engines on one folder would destroy it. */
    private readonly previousEnded: Promise<void>,
  ) {
    super();
    this.ended = new Promise((resolve) => {
      this.#markEnded = resolve;
    });
  }

  // The driver calls these on a network socket.
  setNoDelay(): void {}
  ref(): void {}

  async connect(): Promise<void> {
    await this.previousEnded;
    if (this.destroyed) return;
    this.#worker = new Worker(workerFile('engine'), {
      workerData: { folder: this.folder, shared: this.shared },
      resourceLimits: { stackSizeMb: STACK_MEGABYTES },
    });
    this.#worker.on('message', (reply: Uint8Array) =>
      this.push(Buffer.from(reply.buffer, reply.byteOffset, reply.length)),
    );
    this.#worker.on('error', (error) => this.destroy(error));
    this.#worker.on('exit', () => this.destroy());
    this.emit('connect');
  }

  /** Ends the statement that runs, if any. It fails like any other, and the next one can follow. */
  interrupt(): void {
    interruptStatement(this.shared);
  }

  override _read(): void {}

  override _writev(chunks: { chunk: Buffer }[], done: () => void): void {
    // A copy of its own: small buffers share their memory, and all of that would be sent along.
    const request = new Uint8Array(chunks.reduce((size, { chunk }) => size + chunk.length, 0));
    let offset = 0;
    for (const { chunk } of chunks) {
      request.set(chunk, offset);
      offset += chunk.length;
    }
    this.#worker?.postMessage(request, [request.buffer]);
    done();
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    void this.previousEnded
      .then(() => this.#worker?.terminate())
      .then(() => {
        this.#markEnded();
        done(error);
      });
  }
}
