import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { crc32, deflateSync } from 'node:zlib';
import decode, { init } from '@jsquash/webp/decode.js';

/** A PNG of a photo is many times larger than its WebP, so it gets no more pixels than paper shows. */
const MAX_SHORT_SIDE = 2000;

let loading: Promise<void> | undefined;

/** The decoder would fetch its code, which a server cannot do with a file. */
function loadDecoder(): Promise<void> {
  const code = readFileSync(createRequire(import.meta.url).resolve('@jsquash/webp/codec/dec/webp_dec.wasm'));
  const options = { noInitialRun: true, wasmBinary: code };
  return init(options);
}

/** The decoder takes no animation, but it takes the data of the first frame. */
function stillImage(file: Buffer): Buffer {
  for (let at = 12; at + 8 <= file.length; ) {
    const size = file.readUInt32LE(at + 4);
    if (file.toString('latin1', at, at + 4) === 'ANMF') return file.subarray(at + 24, at + 8 + size);
    at += 8 + size + (size % 2);
  }
  return file;
}

function pngChunk(type: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(data.length + 12);
  chunk.writeUInt32BE(data.length);
  chunk.write(type, 4, 'latin1');
  data.copy(chunk, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8);
  return chunk;
}

/** The mean of a square of pixels in one color channel, as it looks on white paper. */
function meanOnWhite({ data, width, height }: ImageData, left: number, top: number, side: number, channel: number) {
  const [right, bottom] = [Math.min(width, left + side), Math.min(height, top + side)];
  let ink = 0;
  for (let y = top; y < bottom; y += 1) {
    for (let at = (y * width + left) * 4; at < (y * width + right) * 4; at += 4) {
      ink += (255 - (data[at + channel] ?? 0)) * (data[at + 3] ?? 0);
    }
  }
  return 255 - Math.round(ink / 255 / (right - left) / (bottom - top));
}

function toPng(image: ImageData): Buffer {
  const step = Math.ceil(Math.min(image.width, image.height) / MAX_SHORT_SIDE);
  const [width, height] = [Math.ceil(image.width / step), Math.ceil(image.height / step)];
  const rows = Buffer.alloc((width * 3 + 1) * height);
  for (let y = 0, at = 0; y < height; y += 1) {
    // Filter 1 stores each value as its difference to the pixel before, which packs better.
    rows[at++] = 1;
    const before = [0, 0, 0];
    for (let x = 0; x < width; x += 1) {
      for (let channel = 0; channel < 3; channel += 1) {
        const value = meanOnWhite(image, x * step, y * step, step, channel);
        rows[at++] = value - (before[channel] ?? 0);
        before[channel] = value;
      }
    }
  }
  // Eight bits for each of red, green and blue.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0]);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  const chunks = [pngChunk('IHDR', header), pngChunk('IDAT', deflateSync(rows)), pngChunk('IEND', Buffer.alloc(0))];
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...chunks]);
}

/** For worker threads only. Rejects for a damaged file. */
export async function webpToPng(file: Buffer): Promise<Buffer> {
  loading ??= loadDecoder();
  await loading;
  return toPng(await decode(new Uint8Array(stillImage(file)).buffer));
}
