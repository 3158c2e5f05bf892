import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { initWasm, Resvg, type ResvgRenderOptions } from '@resvg/resvg-wasm';

const packages = createRequire(import.meta.url);
const read = (file: string) => readFile(packages.resolve(file));

const FONTS = ['dejavu-fonts-ttf/ttf/DejaVuSans.ttf', 'dejavu-fonts-ttf/ttf/DejaVuSans-Bold.ttf'];
/** Plainer and slow to load, but it has nearly every script. */
const FALLBACK_FONT = '@fontsource/unifontex/files/unifontex-latin-400-normal.woff2';
const NEEDS_FALLBACK = /[^\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{P}\p{N}\p{Sm}\p{Sc}\s]/u;

let loading: Promise<void> | undefined;

/** An SVG, ready to be rendered; for worker threads only. The fonts are our own: a server may have none installed. */
export async function openSvg(svg: string, fitTo: ResvgRenderOptions['fitTo']) {
  loading ??= initWasm(read('@resvg/resvg-wasm/index_bg.wasm'));
  await loading;
  const fontBuffers = await Promise.all([...FONTS, ...(NEEDS_FALLBACK.test(svg) ? [FALLBACK_FONT] : [])].map(read));
  return new Resvg(svg, { font: { fontBuffers, defaultFontFamily: 'DejaVu Sans' }, fitTo });
}
