import type { CSSProperties } from 'react';

/** Where the image lies in the band, and how large: all in percent. */
export interface CoverPlacement {
  position_x: number;
  position_y: number;
  zoom: number;
}

export function getCoverStyle(address: string | null, { position_x, position_y, zoom }: CoverPlacement): CSSProperties {
  return {
    backgroundImage: address ? `url(${JSON.stringify(address)})` : undefined,
    backgroundPosition: `${position_x}% ${position_y}%`,
    backgroundSize: zoom === 100 ? 'cover' : `${zoom}%`,
  };
}
