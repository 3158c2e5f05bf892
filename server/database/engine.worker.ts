// The embedded PostgreSQL in a thread of its own. It speaks the wire protocol: bytes in, bytes out.
import { parentPort, workerData } from 'node:worker_threads';
import { PGlite } from '@electric-sql/pglite';
import { DurableFolder, durableStart } from './durableFolder';
import {
  clearMemory,
  compileEngine,
  forgetInterruption,
  interruptStatement,
  type SharedEngine,
  shareAddresses,
  shareWithLibraries,
} from './engineInterrupt';

const TERMINATE = 'X'.charCodeAt(0);

const { folder, shared }: { folder: string; shared: SharedEngine } = workerData;
clearMemory(shared);
const engine = await PGlite.create({
  fs: new DurableFolder(folder, shared.memory),
  startParams: durableStart,
  pgliteWasmModule: await compileEngine(),
});

// The engine swallows a stack overflow or a trap in its own code, and runs on in a state that nobody can trust.
const { Module: native } = engine;
shareAddresses(shared, native);
shareWithLibraries(native.FS);
const runStatement = native._PostgresMainLoopOnce;
native._PostgresMainLoopOnce = () => {
  try {
    runStatement();
  } catch (error) {
    if (error instanceof RangeError || error instanceof WebAssembly.RuntimeError) process.exit(1);
    throw error;
  }
};

/** Replies come in small pieces. They are gathered in the same memory each time, as fresh memory is slow. */
const scratch = new Uint8Array(2 ** 21);

/** More room for a long reply. Nobody fills it with zeros first, so what is not used of it takes no time. */
function enlarge(gathered: Uint8Array, size: number, least: number): Uint8Array<ArrayBuffer> {
  const larger = Buffer.allocUnsafeSlow(2 * least);
  larger.set(gathered.subarray(0, size));
  return larger;
}

parentPort?.on('message', async (request: Uint8Array) => {
  if (request[0] === TERMINATE) {
    await engine.close();
    process.exit(0);
  }
  forgetInterruption(shared);
  let gathered = scratch;
  let size = 0;
  const onRawData = (data: Uint8Array) => {
    if (size + data.length > gathered.length) gathered = enlarge(gathered, size, size + data.length);
    gathered.set(data, size);
    // Most long results are one long row, which is ready when it is on the way. Interrupted now, it would only be made
    // again. Further rows may have no end.
    if (data.length > scratch.length && size < scratch.length) forgetInterruption(shared);
    size += data.length;
    if (size > Atomics.load(shared.maxReplyBytes, 0)) interruptStatement(shared);
  };
  await engine.execProtocolRawStream(request, { onRawData });
  const reply = gathered === scratch ? scratch.slice(0, size) : gathered.subarray(0, size);
  parentPort?.postMessage(reply, [reply.buffer]);
});
