import type { PageHead, Part } from './document';
import { type Pictures, toPdf } from './pdf';

export interface PdfDocument {
  head: PageHead;
  parts: Part[];
  pictures: Pictures;
}

export default async function writePdfs(documents: PdfDocument[]): Promise<Uint8Array[]> {
  const files: Uint8Array[] = [];
  for (const { head, parts, pictures } of documents) files.push(await toPdf(head, parts, pictures));
  return files;
}
