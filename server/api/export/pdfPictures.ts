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

/** A GIF, an SVG or a WebP as a PNG, which a PDF can hold; null for any other picture, and one that is damaged or huge. */
export async function convertToPng(name: string, file: Buffer): Promise<Buffer | null> {
  const isGif = file.toString('latin1', 0, 4) === 'GIF8';
  const isWebp = file.toString('latin1', 8, 12) === 'WEBP';
  if (!isGif && !isWebp && !/\.svg$/i.test(name)) return null;
  try {
    if (isWebp) {
      const size = imageSize(file);
      return size && size[0] * size[1] <= MAX_WEBP_PIXELS ? await webpToPng(file) : null;
    }
    const picture = isGif
      ? await openSvg(gifAsSvg(file), { mode: 'original' })
      : await openSvg(file.toString(), { mode: 'width', value: SVG_WIDTH });
    const width = isGif ? picture.width : SVG_WIDTH;
    if ((width * width * picture.height) / picture.width > MAX_PIXELS) return null;
    const image = picture.render();
    // What the renderer cannot read it leaves blank.
    return image.pixels.some(Boolean) ? Buffer.from(image.asPng()) : null;
  } catch {
    // The document says that the picture is attached instead.
    return null;
  }
}
