import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { JSONParser, TokenType } from '@streamparser/json';
import type { ServerContext } from '../context';
import { accountMemory, type Held } from '../shares/held';
import { ConcurrencyLimit } from '../shares/waiting';
import { takeTurn } from '../workers/turns';
import { Refusal } from './refusal';

/** What a body may keep in memory while it arrives. The rest goes to the disk, as a sender can take forever. */
const MAX_HELD_BYTES = 2 ** 20;
/** Parsing this much takes a few milliseconds at most. */
const PIECE_BYTES = 2 ** 15;
const READ_BYTES = 2 ** 18;
/** So many bodies that went to the disk are in memory again at the same time. */
const places = new ConcurrencyLimit({ all: 3, ofAccount: 1 });
/** A request that waits for somebody else, such as an AI provider, must not keep large saves waiting. */
const LONGEST_PLACE_MS = 10_000;

/** A request's body, from its first byte until the request is answered. */
export class ReceivedBody {
  size = 0;
  #chunksInMemory: Uint8Array[] = [];
  #memory: Held | null = null;
  #file: TemporaryFile | undefined;
  #markClosed = () => {};
  readonly #closed = new Promise<void>((resolve) => {
    this.#markClosed = resolve;
  });

  constructor(private readonly context: Pick<ServerContext, 'dataDir' | 'disk'>) {}

  async add(payer: string, chunk: Uint8Array): Promise<void> {
    this.size += chunk.length;
    this.#chunksInMemory.push(chunk);
    this.#memory ??= accountMemory.hold(payer, 0);
    if (this.#memory?.grow(chunk.length) && this.#memory.bytes <= MAX_HELD_BYTES) return;
    this.#file ??= await openTemporaryFile(this.context, payer);
    await this.#file.write(this.#chunksInMemory);
    this.#letGo();
  }

  #letGo(): void {
    this.#chunksInMemory = [];
    this.#memory?.release();
    this.#memory = null;
  }

  get isOnDisk(): boolean {
    return this.#file !== undefined;
  }

  /** Waits until this body fits into memory beside the others that are large. Its place is free when it is closed. */
  async waitForPlace(account: string): Promise<void> {
    if (!this.#file) return;
    await new Promise<void>((resolve) => {
      const occupy = () => {
        resolve();
        return Promise.race([this.#closed, sleep(LONGEST_PLACE_MS, undefined, { ref: false })]);
      };
      void places.run(occupy, account);
    });
  }

  async *#chunks(): AsyncGenerator<Uint8Array> {
    const buffer = new Uint8Array(READ_BYTES);
    for (let position = 0; this.#file; ) {
      const { bytesRead } = await this.#file.handle.read(buffer, 0, READ_BYTES, position);
      if (bytesRead === 0) break;
      position += bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
    yield* this.#chunksInMemory;
  }

  /** The whole body in small pieces. Each is valid until the next one is asked for. */
  pieces(): AsyncGenerator<Uint8Array> {
    return piecesOf(this.#chunks());
  }

  text(): string {
    return new TextDecoder().decode(Buffer.concat(this.#chunksInMemory));
  }

  async close(): Promise<void> {
    this.#letGo();
    this.#markClosed();
    await this.#file?.handle.close();
  }
}

interface TemporaryFile {
  handle: FileHandle;
  /** Fails when the account has no room on the disk. */
  write(chunks: Uint8Array[]): Promise<void>;
}

/** A file without a name: it is gone when it is closed, also when the process ends before that. */
export async function openTemporaryFile(
  { dataDir, disk }: Pick<ServerContext, 'dataDir' | 'disk'>,
  account: string,
): Promise<TemporaryFile> {
  const folder = join(dataDir, 'uploads');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, `body-${randomUUID()}`);
  const handle = await open(path, 'wx+', 0o600);
  await rm(path);
  const room = disk.hold(account, 0);
  // Its types leave out that it tells when it is closed.
  if (handle instanceof EventEmitter) handle.once('close', () => room?.release());
  return {
    handle,
    async write(chunks) {
      if (!room?.grow(chunks.reduce((sum, { length }) => sum + length, 0))) throw disk.refusal();
      for (const chunk of chunks) await handle.writeFile(chunk);
    },
  };
}

export async function* piecesOf(chunks: AsyncIterable<Uint8Array> | Uint8Array[]): AsyncGenerator<Uint8Array> {
  for await (const chunk of chunks) {
    for (let start = 0; start < chunk.length; start += PIECE_BYTES) yield chunk.subarray(start, start + PIECE_BYTES);
  }
}

/** Like `JSON.parse`, with room for other requests in between. `refuseKey` may throw. */
export async function parseInTurns(
  sender: string,
  pieces: AsyncIterable<Uint8Array>,
  refuseKey: (key: unknown) => void,
): Promise<unknown> {
  const parser = new JSONParser({ paths: ['$'], stringBufferSize: PIECE_BYTES });
  let result: unknown;
  let previous: unknown;
  parser.onValue = ({ value }) => {
    result = value;
  };
  parser.onToken = ({ token, value }) => {
    if (token === TokenType.COLON) refuseKey(previous);
    previous = value;
  };
  const decoder = new TextDecoder();
  const step = (work: () => void) => {
    try {
      work();
    } catch (error) {
      throw error instanceof Refusal ? error : new Refusal(400, 'invalid_json', 'The request is not valid JSON.');
    }
  };
  for await (const piece of pieces) {
    await takeTurn(sender, () => step(() => parser.write(decoder.decode(piece, { stream: true }))));
  }
  step(() => parser.isEnded || parser.end());
  return result;
}
