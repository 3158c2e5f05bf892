import { openSvg } from '../../svgRenderer';

/** An SVG as a PNG of twice its size. */
export default async function rasterizeSvg(svg: string): Promise<Uint8Array> {
  return (await openSvg(svg, { mode: 'zoom', value: 2 })).render().asPng();
}
