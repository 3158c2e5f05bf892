import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { initWasm, Resvg } from '@resvg/resvg-wasm';

const packages = createRequire(import.meta.url);
const read = (file: string) => readFile(packages.resolve(file));

const FONTS = ['dejavu-fonts-ttf/ttf/DejaVuSans.ttf', 'dejavu-fonts-ttf/ttf/DejaVuSans-Bold.ttf'];
/** Plainer and slow to load, but it has nearly every script. */
const FALLBACK_FONT = '@fontsource/unifontex/files/unifontex-latin-400-normal.woff2';
const NEEDS_FALLBACK = /[^\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{P}\p{N}\p{Sm}\p{Sc}\s]/u;

/** An SVG as a PNG of twice its size. The fonts are our own: a server may have none installed. */
export default async function rasterizeSvg(svg: string): Promise<Uint8Array> {
  await initWasm(await read('@resvg/resvg-wasm/index_bg.wasm'));
  const fontBuffers = await Promise.all([...FONTS, ...(NEEDS_FALLBACK.test(svg) ? [FALLBACK_FONT] : [])].map(read));
  const font = { fontBuffers, defaultFontFamily: 'DejaVu Sans' };
  return new Resvg(svg, { font, fitTo: { mode: 'zoom', value: 2 } }).render().asPng();
}
