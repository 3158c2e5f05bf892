import { isUtf8 } from 'node:buffer';
import { createWriteStream } from 'node:fs';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { crc32 } from 'node:zlib';
import yauzl from 'yauzl';

/** Something is wrong with the archive itself; the message is for the person who brought it. */
export class ArchiveError extends Error {
  override name = 'ArchiveError';
}

export interface ZipEntry {
  /** With "/" between the folders, in composed Unicode. It names an entry and never a file on the disk. */
  path: string;
  /** Unpacked; reading fails where the entry holds more. */
  size: number;
  read(): Promise<Buffer>;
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
  const flags = isUtf8(fileNameRaw) ? generalPurposeBitFlag | UTF8_FLAG : generalPurposeBitFlag;
  const path = yauzl.getFileNameLowLevel(flags, fileNameRaw, extraFields, false).normalize('NFC');
  if (/^(?:\/|[a-z]:\/)/i.test(path) || path.split('/').includes('..')) {
    throw new ArchiveError(`The archive holds a name that leads out of its folder: "${path.slice(0, 120)}".`);
  }
  return path;
}

async function* checkedContent(zip: yauzl.ZipFile, entry: yauzl.Entry): AsyncGenerator<Buffer> {
  const content = await promisify<yauzl.Entry, Readable>(zip.openReadStream.bind(zip))(entry);
  let checksum = 0;
  for await (const chunk of content) {
    checksum = crc32(chunk, checksum);
    yield chunk;
  }
  if (checksum !== entry.crc32) throw new Error('The checksum does not match.');
}

function toEntry(zip: yauzl.ZipFile, entry: yauzl.Entry): ZipEntry {
  return {
    path: pathOf(entry),
    size: entry.uncompressedSize,
    async read() {
      const chunks: Buffer[] = [];
      for await (const chunk of checkedContent(zip, entry)) chunks.push(chunk);
      return Buffer.concat(chunks);
    },
    saveAs: (file) => pipeline(checkedContent(zip, entry), createWriteStream(file, { mode: 0o600, flush: true })),
  };
}

function listEntries(zip: yauzl.ZipFile): Promise<ZipEntry[]> {
  if (zip.entryCount > MAX_ENTRIES) throw new ArchiveError('The archive holds more than 500,000 files.');
  const entries: ZipEntry[] = [];
  return new Promise((resolve, reject) => {
    zip.on('error', reject);
    zip.on('end', () => resolve(entries));
    zip.on('entry', (entry: yauzl.Entry) => {
      try {
        if (entry.isEncrypted()) throw new ArchiveError('The archive is protected by a password.');
        entries.push(toEntry(zip, entry));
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
  let zip: yauzl.ZipFile | undefined;
  try {
    const options = { lazyEntries: true, autoClose: false, decodeStrings: false };
    const opened = await promisify<string, yauzl.Options, yauzl.ZipFile>(yauzl.open)(file, options);
    zip = opened;
    const isNoise = (path: string) => /\/$|(?:^|\/)(?:__MACOSX\/|\.DS_Store$)/.test(path);
    return { entries: (await listEntries(opened)).filter(({ path }) => !isNoise(path)), close: () => opened.close() };
  } catch (error) {
    zip?.close();
    throw error instanceof ArchiveError ? error : damagedArchive(error);
  }
}
