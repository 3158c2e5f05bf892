import { open } from 'node:fs/promises';

/** A photo's size comes after its preview and its color profile. */
const HEAD_BYTES = 256 * 1024;

type Size = [width: number, height: number];

/** Whether the Exif record says that the photo is shown turned by a quarter. */
function isTurned(tiff: Buffer): boolean {
  const view = new DataView(tiff.buffer, tiff.byteOffset, tiff.length);
  const isLittleEndian = tiff[0] === 0x49;
  const directory = view.getUint32(4, isLittleEndian);
  for (let index = 0; index < view.getUint16(directory, isLittleEndian); index += 1) {
    const field = directory + 2 + index * 12;
    if (view.getUint16(field, isLittleEndian) === 0x112) return view.getUint16(field + 8, isLittleEndian) > 4;
  }
  return false;
}

function jpegSize(head: Buffer): Size | null {
  let turned = false;
  for (let at = 2; head[at] === 0xff; at += 2 + head.readUInt16BE(at + 2)) {
    const marker = head.readUInt8(at + 1);
    if (marker === 0xe1 && head.toString('latin1', at + 4, at + 8) === 'Exif')
      turned = isTurned(head.subarray(at + 10));
    if (marker >= 0xc0 && marker <= 0xc2) {
      const [height, width] = [head.readUInt16BE(at + 5), head.readUInt16BE(at + 7)];
      return turned ? [height, width] : [width, height];
    }
  }
  return null;
}

/** Throws for a header that ends early. */
export function imageSize(head: Buffer): Size | null {
  const has = (text: string, at: number) => head.toString('latin1', at, at + text.length) === text;
  if (has('\x89PNG', 0) && has('IHDR', 12)) return [head.readUInt32BE(16), head.readUInt32BE(20)];
  if (has('GIF8', 0)) return [head.readUInt16LE(6), head.readUInt16LE(8)];
  if (has('\xff\xd8', 0)) return jpegSize(head);
  if (has('WEBPVP8 ', 8)) return [head.readUInt16LE(26) & 0x3fff, head.readUInt16LE(28) & 0x3fff];
  if (has('WEBPVP8X', 8)) return [head.readUIntLE(24, 3) + 1, head.readUIntLE(27, 3) + 1];
  if (!has('WEBPVP8L', 8)) return null;
  const bits = head.readUInt32LE(21);
  return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1];
}

/** Width over height of a PNG, GIF, JPEG or WebP, from its first bytes. */
export function imageRatio(head: Buffer): number | undefined {
  try {
    const [width, height] = imageSize(head) ?? [];
    return width && height ? Number((width / height).toPrecision(5)) : undefined;
  } catch {
    // A header that ends early. The picture is imported all the same.
    return undefined;
  }
}

export async function readImageRatio(path: string, size: number): Promise<number | undefined> {
  const file = await open(path);
  const { buffer } = await file.read(Buffer.alloc(Math.min(size, HEAD_BYTES))).finally(() => file.close());
  return imageRatio(buffer);
}
