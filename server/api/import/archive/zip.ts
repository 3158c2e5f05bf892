/*
 * Lists a ZIP archive with yauzl and unpacks its entries later, each when it is asked for. openZip
 * opens one descriptor and turns the archive's directory into StoredEntry objects, which keep
 * sizes, a checksum and an offset but no content. They share the ZipReader with that descriptor,
 * so they have to be read before close is called. Small entries are unpacked in memory, larger
 * ones are streamed to disk, and both ways end by comparing size and CRC-32 with the directory.
 * Errors in the listing become an ArchiveError, while those of a later read stay plain errors for
 * the caller to judge.
 */
import { isUtf8 } from 'node:buffer';
import { closeSync, createReadStream, fstatSync, openSync, readSync, writeFileSync } from 'node:fs';
import { posix } from 'node:path';
import { PassThrough } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { crc32, createInflateRaw, inflateRawSync } from 'node:zlib';
import yauzl from 'yauzl';
import { writeLargeFile } from '../../../largeFiles';
import { reportProgress } from '../../../workers/reportProgress';

/** Something is wrong with the archive itself; the message is for the person who brought it. */
export class ArchiveError extends Error {
  override name = 'ArchiveError';
}

export interface ZipEntry {
  /** With "/" between the folders, in composed Unicode. It names an entry and never a file on the disk. */
  path: string;
  /** Unpacked; reading fails where the entry holds more. */
  size: number;
  checksum: number;
  read(): Buffer;
  saveAs(file: string): Promise<void>;
}

export interface Zip {
  entries: ZipEntry[];
  close(): void;
}

const UTF8_FLAG = 0x800;
const MAX_ENTRIES = 500_000;

/** Names are often UTF-8 without the flag that says so. */
function pathOf({ fileNameRaw, generalPurposeBitFlag, extraFields }: yauzl.Entry): string {
  // Without the flag yauzl decodes a name as code page 437, where the two bytes of "é" become
  // "├⌐". Plain ASCII is valid UTF-8 too and reads the same either way.
  const flags = isUtf8(fileNameRaw) ? generalPurposeBitFlag | UTF8_FLAG : generalPurposeBitFlag;
  const path = yauzl.getFileNameLowLevel(flags, fileNameRaw, extraFields, false).normalize('NFC');
  // This has to look at the name before it is normalized: "a/../b" would become "b" and no longer
  // show its "..".
  if (/^(?:\/|[a-z]:\/)/i.test(path) || path.split('/').includes('..')) {
    throw new ArchiveError(`The archive holds a name that leads out of its folder: "${path.slice(0, 120)}".`);
  }
  // Some archivers write "./a" for "a".
  return posix.normalize(path);
}

/**
 * Also the largest entry that saveAs unpacks in memory, and the slack that read grants to a packed
 * size.
 */
const CHUNK_BYTES = 2 ** 18;
/** A film can take longer to unpack than anything else may take without progress. */
const REPORTED_BYTES = 2 ** 26;
const STORED = 0;
const LOCAL_HEADER_BYTES = 30;

/**
 * Reads at once instead of through the thread pool: an export has many thousand small files, and only a worker thread
 * reads it.
 */
class ZipReader extends yauzl.RandomAccessReader {
  readonly descriptor: number;

  constructor(readonly file: string) {
    super();
    this.descriptor = openSync(file, 'r');
  }

  bytes(position: number, length: number): Buffer {
    const buffer = Buffer.allocUnsafe(length);
    // allocUnsafe leaves old memory in the buffer, so a short read must not hand it out.
    if (readSync(this.descriptor, buffer, 0, length, position) < length) throw new Error('The archive ends too early.');
    return buffer;
  }

  override read(buffer: Buffer, offset: number, length: number, position: number, done: (error: Error | null) => void) {
    try {
      this.bytes(position, length).copy(buffer, offset);
      // The read is already over, but yauzl expects an asynchronous answer. Errors go to the
      // callback as well and are not thrown at it.
      process.nextTick(done, null);
    } catch (error) {
      process.nextTick(done, error);
    }
  }
}

class StoredEntry implements ZipEntry {
  readonly path: string;
  readonly size: number;
  private readonly packedSize: number;
  private readonly isPacked: boolean;
  private readonly headerStart: number;
  readonly checksum: number;

  constructor(
    private readonly reader: ZipReader,
    entry: yauzl.Entry,
  ) {
    this.path = pathOf(entry);
    // Sizes and checksum come from the central directory, because a local header may hold zeros
    // where the archiver wrote them after the content.
    this.size = entry.uncompressedSize;
    this.packedSize = entry.compressedSize;
    this.isPacked = entry.compressionMethod !== STORED;
    this.headerStart = entry.relativeOffsetOfLocalHeader;
    this.checksum = entry.crc32;
  }

  /** The content follows a header of its own, with a name and further fields of any length. */
  private contentStart(): number {
    // Bytes 26 and 28 hold the lengths of the name and of the further fields. A header at 1000
    // with 8 and 20 bytes of them puts the content at 1000 + 30 + 8 + 20 = 1058.
    const header = this.reader.bytes(this.headerStart, LOCAL_HEADER_BYTES);
    return this.headerStart + LOCAL_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
  }

  private verify(size: number, checksum: number): void {
    if (size !== this.size || checksum !== this.checksum) throw new Error('The checksum does not match.');
  }

  read(): Buffer {
    // Deflate hardly enlarges what it cannot shrink, so a far larger packed size is refused before
    // a buffer of that size is allocated. An entry of 10 bytes may take up to 262,164.
    if (this.packedSize > this.size * 2 + CHUNK_BYTES) throw new Error('The sizes do not match.');
    const packed = this.reader.bytes(this.contentStart(), this.packedSize);
    // One byte more than declared is enough to notice an entry that holds too much, and it keeps
    // the limit above zero for an empty one. zlib accepts no chunk size below 64.
    const limits = { maxOutputLength: this.size + 1, chunkSize: Math.max(64, this.size + 1) };
    const content = this.isPacked ? inflateRawSync(packed, limits) : packed;
    this.verify(content.length, crc32(content));
    return content;
  }

  private async *verified(content: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
    let [size, checksum] = [0, 0];
    let unreported = 0;
    for await (const chunk of content) {
      size += chunk.length;
      // The chunk that exceeds the declared size is not passed on. The size is then too large for
      // verify, which throws and makes the whole pipeline fail.
      if (size > this.size) break;
      unreported += chunk.length;
      if (unreported > REPORTED_BYTES) {
        reportProgress(null);
        unreported = 0;
      }
      checksum = crc32(chunk, checksum);
      yield chunk;
    }
    this.verify(size, checksum);
  }

  async saveAs(file: string): Promise<void> {
    // Empty entries end here too, so the stream below never gets a range for them.
    if (this.size <= CHUNK_BYTES) return writeFileSync(file, this.read(), { mode: 0o600, flush: true });
    const start = this.contentStart();
    // The end of the range is inclusive, hence the 1 taken off: 300,000 bytes from 1058 end at
    // 301,057.
    await pipeline(
      createReadStream(this.reader.file, { start, end: start + this.packedSize - 1, highWaterMark: CHUNK_BYTES }),
      this.isPacked ? createInflateRaw({ chunkSize: CHUNK_BYTES }) : new PassThrough(),
      (content) => this.verified(content),
      writeLargeFile(file),
    );
  }
}

function listEntries(zip: yauzl.ZipFile, reader: ZipReader): Promise<ZipEntry[]> {
  if (zip.entryCount > MAX_ENTRIES) throw new ArchiveError('The archive holds more than 500,000 files.');
  const entries: ZipEntry[] = [];
  return new Promise((resolve, reject) => {
    zip.on('error', reject);
    zip.on('end', () => resolve(entries));
    // With lazyEntries the next entry comes only when it is asked for, so an error here also ends
    // the listing.
    zip.on('entry', (entry: yauzl.Entry) => {
      try {
        if (entry.isEncrypted()) throw new ArchiveError('The archive is protected by a password.');
        entries.push(new StoredEntry(reader, entry));
        zip.readEntry();
      } catch (error) {
        reject(error);
      }
    });
    zip.readEntry();
  });
}

export const damagedArchive = (cause: unknown) =>
  new ArchiveError('The file is not a ZIP archive, or it is damaged. Download the export again.', { cause });

/** The files of a ZIP archive, each read on its own. */
export async function openZip(file: string): Promise<Zip> {
  // Outside the try, so a file that cannot be opened keeps its own error and is not called
  // damaged.
  const reader = new ZipReader(file);
  const close = () => closeSync(reader.descriptor);
  try {
    // The descriptor must outlive the listing, because contents are read later, and pathOf needs
    // the raw bytes of the names.
    const options = { lazyEntries: true, autoClose: false, decodeStrings: false };
    const zip = await new Promise<yauzl.ZipFile>((resolve, reject) =>
      yauzl.fromRandomAccessReader(reader, fstatSync(reader.descriptor).size, options, (error, opened) =>
        error ? reject(error) : resolve(opened),
      ),
    );
    const isNoise = (path: string) => /\/$|(?:^|\/)(?:__MACOSX\/|\.DS_Store$)/.test(path);
    return { entries: (await listEntries(zip, reader)).filter(({ path }) => !isNoise(path)), close };
  } catch (error) {
    close();
    throw error instanceof ArchiveError ? error : damagedArchive(error);
  }
}
