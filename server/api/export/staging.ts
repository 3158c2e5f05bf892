import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerContext } from '../../context';
import type { Held } from '../../shares/held';

/** What an export has written so far, one thing after the other in a single file. */
export interface Staging {
  file: string;
  /** Where in the file it lies now. */
  add(content: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): Promise<{ start: number; length: number }>;
  remove(): Promise<void>;
}

/** A commit of the database waits for whatever the disk has not written yet. */
const FLUSH_BYTES = 8 * 2 ** 20;

/** `room` is what the account holds on the disk for it. */
export async function createStaging({ dataDir, disk }: ServerContext, room: Held | null): Promise<Staging> {
  const uploads = join(dataDir, 'uploads');
  await mkdir(uploads, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(uploads, 'export-'));
  const file = join(folder, 'content');
  const writing = await open(file, 'wx', 0o600);
  let [end, flushedEnd] = [0, 0];
  return {
    file,
    async add(content) {
      const start = end;
      for await (const piece of content) {
        if (!room?.grow(piece.length)) throw disk.refusal();
        await writing.writeFile(piece);
        end += piece.length;
        if (end - flushedEnd < FLUSH_BYTES) continue;
        await writing.datasync();
        flushedEnd = end;
      }
      return { start, length: end - start };
    },
    async remove() {
      await writing.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** Divisible by three, so that the parts of a file can be written one by one. */
const BASE64_PIECE = 3 * 2 ** 18;
const MARK_LENGTH = 36;

/** A text with the content of files, in Base64, where their marks stand. */
export async function* withInlinedFiles(
  text: Uint8Array,
  files: ReadonlyMap<string, { source: string }>,
): AsyncGenerator<Uint8Array> {
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.length);
  const prefix = ';base64,';
  let done = 0;
  for (let at = bytes.indexOf(prefix); files.size > 0 && at >= 0; at = bytes.indexOf(prefix, at + 1)) {
    const start = at + prefix.length;
    const file = files.get(bytes.toString('latin1', start, start + MARK_LENGTH));
    if (!file) continue;
    yield bytes.subarray(done, start);
    for await (const piece of createReadStream(file.source, { highWaterMark: BASE64_PIECE }))
      yield Buffer.from(piece.toString('base64'));
    done = start + MARK_LENGTH;
  }
  yield bytes.subarray(done);
}
