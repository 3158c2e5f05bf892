import { posix } from 'node:path';
import { getMimeType } from 'hono/utils/mime';
import { linkedPath } from './archive/outline';
import type { ZipEntry } from './archive/zip';

export interface Attachment {
  entry: ZipEntry;
  name: string;
  mimeType: string;
  /** Its path in the media bucket, and the address that blocks store. */
  path: string;
  url: string;
  /** Of a picture, once it is unpacked: its block then keeps its room until it arrives. */
  aspectRatio?: number;
}

const MORE_TYPES = new Map(
  Object.entries({
    '.wav': 'audio/wav',
    '.m4a': 'audio/mp4',
    '.ogg': 'audio/ogg',
    '.flac': 'audio/flac',
    '.mov': 'video/quicktime',
    '.m4v': 'video/mp4',
  }),
);

/** What a browser could take for a page or a script is stored as plain bytes, so that it can only be downloaded. */
function mimeTypeOf(name: string): string {
  const type = MORE_TYPES.get(posix.extname(name).toLowerCase()) ?? getMimeType(name.toLowerCase()) ?? '';
  return /^(?:image|audio|video)\/|^application\/pdf$/.test(type) ? type : 'application/octet-stream';
}

/** Exporters write some names with percent codes. */
function readableName(path: string): string {
  const name = posix.basename(path);
  return /%[c-f][0-9a-f]%[89ab][0-9a-f]/i.test(name) ? linkedPath(name, '') : name;
}

/** The files of an export that are no pages, with the places where they will be stored. */
export class Attachments {
  readonly all = new Map<string, Attachment>();
  private readonly shownPaths = new Set<string>();

  constructor(entries: ReadonlyMap<string, ZipEntry>, storageFolder: string, origin: string) {
    for (const [archivePath, entry] of entries) {
      const name = readableName(archivePath);
      const path = `${storageFolder}/${this.all.size}-${name.replace(/[^\w.-]+/g, '_').slice(-100)}`;
      const url = `${origin}/api/platform/storage/media/view?path=${encodeURIComponent(path)}`;
      this.all.set(archivePath, { entry, name, mimeType: mimeTypeOf(name), path, url });
    }
  }

  /** The file that a link in this folder names. */
  find(href: string, folder: string): Attachment | null {
    const paths = [linkedPath(href, folder), linkedPath(href, ''), posix.join(folder, href)];
    return paths.map((path) => this.all.get(path)).find(Boolean) ?? null;
  }

  /** Takes note of the files whose addresses stand in a stored text. */
  noteShownIn(text: string): void {
    for (const [path] of text.matchAll(/(?<=\/view\?path=)[\w.%-]+/g)) this.shownPaths.add(path);
  }

  unlinked(): Attachment[] {
    return [...this.all.values()].filter(({ path }) => !this.shownPaths.has(encodeURIComponent(path)));
  }
}
