/*
 * Turns a batch of documents into PDF files, returned in the order they came. Pictures of the
 * whole batch are prepared first, so that those to be drawn go to another worker in a single call;
 * only then are the PDFs written, one after another.
 */
import { readFileSync } from 'node:fs';
import { runInWorker } from '../../workers/runInWorker';
import type { PageHead, Part } from './document';
import type drawPictures from './drawPictures.worker';
import { type Pictures, readDataAddresses, toPdf } from './pdf';
import { isDrawn, unpackWebp } from './pdfPictures';

export interface PdfDocument {
  head: PageHead;
  parts: Part[];
  /** Where the content of each picture lies, by its address. */
  pictures: Map<string, { name: string; source: string }>;
}

const DRAWING_MS = 60_000;

/** The pictures of each document, as PNGs where a PDF cannot hold them as they are. */
async function preparePictures(documents: PdfDocument[]): Promise<Pictures[]> {
  // Holds the same objects as the maps in `prepared`, so a `content` replaced here at the end also
  // reaches the PDFs.
  const drawn: Array<{ content: Uint8Array }> = [];
  const prepared: Pictures[] = [];
  for (const { head, parts, pictures } of documents) {
    const own = new Map<string, { name: string; content: Uint8Array }>(await readDataAddresses(head, parts));
    for (const [address, { name, source }] of pictures) own.set(address, { name, content: readFileSync(source) });
    for (const [address, { name, content }] of own) {
      const file = Buffer.from(content);
      const picture = { name, content: (await unpackWebp(file)) ?? content };
      // The key is in the map already, so setting it does not make the loop visit it again.
      own.set(address, picture);
      if (isDrawn(name, file)) drawn.push(picture);
    }
    prepared.push(own);
  }
  if (drawn.length === 0) return prepared;
  const options = { userId: '', timeoutMs: DRAWING_MS, ownProcess: true };
  const files = drawn.map(({ content }) => content);
  // Pictures that take too much are attached like others that cannot be drawn.
  const pngs = await runInWorker<typeof drawPictures>('drawPictures', [files], options).catch(() => []);
  // Results match by position across all documents. After a failed run the list is empty and each
  // picture keeps its content.
  for (const [index, picture] of drawn.entries()) picture.content = pngs[index] ?? picture.content;
  return prepared;
}

export default async function writePdfs(documents: PdfDocument[]): Promise<Uint8Array[]> {
  const pictures = await preparePictures(documents);
  const files: Uint8Array[] = [];
  for (const [index, { head, parts }] of documents.entries())
    files.push(await toPdf(head, parts, pictures[index] ?? new Map()));
  return files;
}
