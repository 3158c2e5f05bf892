import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { PGlite } from '@electric-sql/pglite';

/**
 * What the threads share so that one can end the statement of the other. PostgreSQL looks at two of its variables while
 * it works, and only its own thread could set them if its memory were not shared.
 *
 * The next engine on the same folder runs in the same memory: the main thread would let go of an old one only at its
 * next full garbage collection.
 */
export interface SharedEngine {
  memory: WebAssembly.Memory;
  /** One number: 1 once an engine has run in this memory. */
  isUsed: Int32Array;
  /** Where the two variables lie; zeros until the engine runs. */
  addresses: Int32Array;
  /** One number: the bytes of a reply after which its statement is ended. */
  maxReplyBytes: Int32Array;
}

/** In pages of 64 kB: what the engine starts with, and what it may grow to. */
const MEMORY = { initial: 2 ** 11, maximum: 2 ** 15, shared: true };

export const UNLIMITED = 2 ** 31 - 1;

export const createSharedEngine = (): SharedEngine => ({
  memory: new WebAssembly.Memory(MEMORY),
  isUsed: new Int32Array(new SharedArrayBuffer(4)),
  addresses: new Int32Array(new SharedArrayBuffer(8)),
  maxReplyBytes: new Int32Array(new SharedArrayBuffer(4)).fill(UNLIMITED),
});

/** For the engine's thread, before the engine starts: it expects that its memory holds nothing but zeros. */
export function clearMemory({ memory, addresses, isUsed }: SharedEngine): void {
  if (Atomics.exchange(isUsed, 0, 1) === 0) return;
  addresses.fill(0);
  new Uint8Array(memory.buffer).fill(0);
}

const HEADER_BYTES = 8;
const IMPORT_SECTION = 2;
const MEMORY_IMPORT = Buffer.from('\x03env\x06memory\x02');
const [HAS_MAXIMUM, IS_SHARED] = [1, 2];

/** A number in groups of seven bits, as WebAssembly writes it. */
const encodeNumber = (value: number): number[] =>
  value < 128 ? [value] : [(value % 128) + 128, ...encodeNumber(Math.floor(value / 128))];

function decodeNumber(code: Uint8Array, at: number): { value: number; end: number } {
  const byte = code[at] ?? 0;
  if (byte < 128) return { value: byte, end: at + 1 };
  const { value, end } = decodeNumber(code, at + 1);
  return { value: byte - 128 + 128 * value, end };
}

/** The same code, which now expects that its memory is shared. Nothing else in it depends on that. */
function shareMemory(code: Buffer): Buffer {
  for (let at = HEADER_BYTES; at < code.length; ) {
    const { value: size, end: start } = decodeNumber(code, at + 1);
    const section = code.subarray(start, start + size);
    const found = section.indexOf(MEMORY_IMPORT);
    if (code[at] === IMPORT_SECTION && found >= 0) {
      const limits = found + MEMORY_IMPORT.length;
      const { end: afterLeast } = decodeNumber(section, limits + 1);
      const afterMost = section[limits] === HAS_MAXIMUM ? decodeNumber(section, afterLeast).end : afterLeast;
      const shared = Buffer.concat([
        section.subarray(0, limits),
        Buffer.from([HAS_MAXIMUM | IS_SHARED]),
        section.subarray(limits + 1, afterLeast),
        Buffer.from(encodeNumber(MEMORY.maximum)),
        section.subarray(afterMost),
      ]);
      const head = Buffer.from([IMPORT_SECTION, ...encodeNumber(shared.length)]);
      return Buffer.concat([code.subarray(0, at), head, shared, code.subarray(start + size)]);
    }
    at = start + size;
  }
  throw new Error('This database engine cannot share its memory.');
}

export async function compileEngine(): Promise<WebAssembly.Module> {
  const code = await readFile(createRequire(import.meta.url).resolve('@electric-sql/pglite/pglite.wasm'));
  return WebAssembly.compile(shareMemory(code));
}

const LIBRARIES = '/pglite/lib/postgresql';

/** PostgreSQL loads its procedural language and others when they are first needed. */
export function shareWithLibraries(files: PGlite['Module']['FS']): void {
  for (const name of files.readdir(LIBRARIES)) {
    const path = `${LIBRARIES}/${name}`;
    if (name.endsWith('.so')) files.writeFile(path, shareMemory(Buffer.from(files.readFile(path))));
  }
}

/** For the engine's thread: says where the variables are. */
export function shareAddresses({ addresses }: SharedEngine, native: object): void {
  ['_QueryCancelPending', '_InterruptPending'].forEach((name, index) => {
    const address: unknown = Reflect.get(native, name);
    if (typeof address !== 'number') throw new Error('This database engine cannot be interrupted.');
    addresses[index] = address;
  });
}

/** Ends the running statement as soon as the engine looks. */
export function interruptStatement({ memory, addresses }: SharedEngine): void {
  const variables = new Int32Array(memory.buffer);
  for (const address of addresses) if (address > 0) Atomics.store(variables, address / variables.BYTES_PER_ELEMENT, 1);
}

/** For the engine's thread: an interruption that came too late must not end the next statement. */
export function forgetInterruption({ memory, addresses: [canceled = 0] }: SharedEngine): void {
  const variables = new Int32Array(memory.buffer);
  Atomics.store(variables, canceled / variables.BYTES_PER_ELEMENT, 0);
}
