import { existsSync, readdirSync, statSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { freeBytesAt } from '../../../disk';
import { UPLOAD_NAME } from '../importSettings';
import { ArchiveError, damagedArchive, openZip, type Zip, type ZipEntry } from './zip';

/** Text packs about tenfold, also twice over; what packs this well was made to fill a disk. */
const MAX_PACKING = 250;
const HARMLESS_BYTES = 8 * 2 ** 20;
const DISK_RESERVE = 256 * 2 ** 20;

/** A large export comes as archives in an archive. A ZIP anywhere else is somebody's attachment. */
const PART = /^(?:[^/]*_)?Export(?:Block)?-(?:[^/]*-Part-\d+|[0-9a-f-]{36})[^/]*\.zip$/i;

const sizeOf = (entries: readonly ZipEntry[]) => entries.reduce((sum, { size }) => sum + size, 0);

/** `prefix` is that of the files to which the entries are unpacked. Some may be there already, from an earlier turn. */
function checkRoom(folder: string, entries: readonly ZipEntry[], prefix: string): void {
  const unpacked = sizeOf(entries);
  const { size } = statSync(join(folder, UPLOAD_NAME));
  if (unpacked > HARMLESS_BYTES && unpacked > size * MAX_PACKING) {
    throw new ArchiveError(
      `The archive would unpack to ${Math.round(unpacked / size)} times its size, as no export does.`,
    );
  }
  const present = readdirSync(folder).filter((name) => name.startsWith(prefix));
  const presentBytes = present.reduce((sum, name) => sum + statSync(join(folder, name)).size, 0);
  if (unpacked - presentBytes + DISK_RESERVE > freeBytesAt(folder)) {
    throw new ArchiveError("The server's disk has no room for this archive.");
  }
}

async function unpackPart(part: ZipEntry, file: string): Promise<void> {
  if (existsSync(file)) return;
  await part.saveAs(`${file}.draft`).catch((error) => Promise.reject(damagedArchive(error)));
  await rename(`${file}.draft`, file);
}

/** All files of the export that was uploaded into this folder, those of its parts among them. */
export async function openExport(folder: string): Promise<Zip> {
  const outer = await openZip(join(folder, UPLOAD_NAME));
  const opened = [outer];
  const close = () => {
    for (const zip of opened) zip.close();
  };
  try {
    const parts = outer.entries.filter(({ path }) => PART.test(path));
    checkRoom(folder, parts, 'part-');
    for (const [index, part] of parts.entries()) {
      const file = join(folder, `part-${index}.zip`);
      await unpackPart(part, file);
      opened.push(await openZip(file));
    }
    const entries = opened.flatMap((zip) => zip.entries).filter(({ path }) => !PART.test(path));
    checkRoom(folder, entries, 'file-');
    return { entries, close };
  } catch (error) {
    close();
    throw error;
  }
}
