/*
 * Draws the given files one at a time; results keep the files' order.
 */
import { drawPicture } from './pdfPictures';

export default async function drawPictures(files: Uint8Array[]): Promise<Array<Uint8Array | null>> {
  const drawn: Array<Uint8Array | null> = [];
  for (const file of files) drawn.push(await drawPicture(Buffer.from(file)));
  return drawn;
}
