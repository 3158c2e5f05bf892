// The embedded PostgreSQL in a thread of its own. It speaks the wire protocol: bytes in, bytes out.
import { parentPort, workerData } from 'node:worker_threads';
import { PGlite } from '@electric-sql/pglite';
import { DurableFolder, durableStart } from './durableFolder';

const TERMINATE = 'X'.charCodeAt(0);

const engine = await PGlite.create({ fs: new DurableFolder(workerData.folder), startParams: durableStart });

// The engine swallows a stack overflow or a trap in its own code, and runs on in a state that nobody can trust.
const { Module: native } = engine;
const runStatement = native._PostgresMainLoopOnce;
native._PostgresMainLoopOnce = () => {
  try {
    runStatement();
  } catch (error) {
    if (error instanceof RangeError || error instanceof WebAssembly.RuntimeError) process.exit(1);
    throw error;
  }
};

parentPort?.on('message', async (request: Uint8Array) => {
  if (request[0] === TERMINATE) {
    await engine.close();
    process.exit(0);
  }
  const pieces: Buffer[] = [];
  await engine.execProtocolRawStream(request, { onRawData: (data) => pieces.push(Buffer.from(data)) });
  const reply = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0));
  pieces.reduce((offset, piece) => offset + piece.copy(reply, offset), 0);
  parentPort?.postMessage(reply, [reply.buffer]);
});
