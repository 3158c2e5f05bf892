import type { CoverPlacement } from './coverPlacement';

const clampPercent = (value: number) => Math.min(100, Math.max(0, value));

interface Size {
  width: number;
  height: number;
}

/** How large the image is drawn in the band. */
function imageSize(band: Size, image: Size, zoom: number): Size {
  const fill = Math.max(band.width / image.width, band.height / image.height);
  const scale = zoom === 100 ? fill : (band.width * zoom) / 100 / image.width;
  return { width: image.width * scale, height: image.height * scale };
}

/**
 * The position after the image has moved by so many pixels. A percentage divides the room that the image leaves, and
 * runs the other way where the image is larger than the band. Without room there, the image cannot move.
 */
function movePosition(start: number, distance: number, room: number): number {
  return Math.abs(room) < 1 ? start : clampPercent(start + (distance / room) * 100);
}

/** The placement after the image has followed the pointer by so many pixels. */
export function computeCoverDragPosition(
  start: CoverPlacement,
  move: { right: number; down: number },
  band: Size,
  image: Size,
): CoverPlacement {
  if (image.width === 0 || image.height === 0) return start;
  const drawn = imageSize(band, image, start.zoom);
  return {
    ...start,
    position_x: movePosition(start.position_x, move.right, band.width - drawn.width),
    position_y: movePosition(start.position_y, move.down, band.height - drawn.height),
  };
}
