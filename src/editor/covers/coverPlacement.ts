import type { CSSProperties } from 'react';

/** Where the image lies in the band, and how large: all in percent. */
export interface CoverPlacement {
  position_x: number;
  position_y: number;
  zoom: number;
}

const clampPercent = (value: number) => Math.min(100, Math.max(0, value));

/** The placement after a move by so many percent of the band's width and height. */
export function computeCoverDragPosition(start: CoverPlacement, right: number, down: number): CoverPlacement {
  return {
    ...start,
    position_x: clampPercent(start.position_x + right),
    position_y: clampPercent(start.position_y - down),
  };
}

export function getCoverStyle(address: string | null, { position_x, position_y, zoom }: CoverPlacement): CSSProperties {
  return {
    backgroundImage: address ? `url(${JSON.stringify(address)})` : undefined,
    backgroundPosition: `${position_x}% ${position_y}%`,
    backgroundSize: zoom === 100 ? 'cover' : `${zoom}%`,
  };
}
