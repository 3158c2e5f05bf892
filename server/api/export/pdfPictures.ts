import { inflateSync } from 'node:zlib';
import { openSvg } from '../../svgRenderer';
import { imageSize } from '../import/imageRatio';
import { webpToPng } from './webp';

/** Sharp enough across the width of a printed page. */
const SVG_WIDTH = 1400;
const MAX_PIXELS = 16_000_000;
/** The largest photos of phones. */
const MAX_WEBP_PIXELS = 52_000_000;

/** The renderer reads the first frame of a GIF that stands in an SVG. */
function gifAsSvg(file: Buffer): string {
  const size = `width="${file.readUInt16LE(6)}" height="${file.readUInt16LE(8)}"`;
  const image = `<image ${size} href="data:image/gif;base64,${file.toString('base64')}"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${image}</svg>`;
}

/** Whether the pixels of a PNG take no more room than its size says. A small file can unpack to gigabytes. */
export function unpacksAsSized(png: Buffer, width: number, height: number): boolean {
  const packed: Buffer[] = [];
  for (let at = 8; at + 8 <= png.length; at += 12 + png.readUInt32BE(at)) {
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT')
      packed.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)));
  }
  // A pixel has eight bytes at most, and a line one more. An interlaced picture has up to twice as many lines.
  const maxOutputLength = 8 * width * height + 2 * height + 8;
  try {
    return inflateSync(Buffer.concat(packed), { maxOutputLength }).length > 0;
  } catch {
    return false;
  }
}

const isGif = (file: Buffer) => file.toString('latin1', 0, 4) === 'GIF8';
const isWebp = (file: Buffer) => file.toString('latin1', 8, 12) === 'WEBP';

/** Whether a picture has to be drawn. Small files of these kinds can take any amount of memory. */
export const isDrawn = (name: string, file: Buffer) => isGif(file) || (/\.svg$/i.test(name) && !isWebp(file));

/** A GIF or an SVG as a PNG, which a PDF can hold; null for one that is damaged or huge. */
export async function drawPicture(file: Buffer): Promise<Buffer | null> {
  try {
    const picture = isGif(file)
      ? await openSvg(gifAsSvg(file), { mode: 'original' })
      : await openSvg(file.toString(), { mode: 'width', value: SVG_WIDTH });
    const width = isGif(file) ? picture.width : SVG_WIDTH;
    if ((width * width * picture.height) / picture.width > MAX_PIXELS) return null;
    const image = picture.render();
    // What the renderer cannot read it leaves blank.
    return image.pixels.some(Boolean) ? Buffer.from(image.asPng()) : null;
  } catch {
    // The document says that the picture is attached instead.
    return null;
  }
}

/** A WebP as a PNG; null for any other picture, and one that is damaged or huge. */
export async function unpackWebp(file: Buffer): Promise<Buffer | null> {
  const size = isWebp(file) ? imageSize(file) : null;
  if (!size || size[0] * size[1] > MAX_WEBP_PIXELS) return null;
  return webpToPng(file).catch(() => null);
}
