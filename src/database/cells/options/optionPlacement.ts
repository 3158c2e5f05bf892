import type { PlacementOptions } from '../../../kit';

const MIN_WIDTH = 280;
const MAX_WIDTH = 320;
const MARGIN = 8;
const GAP = 4;
/** The list opens above its value only when it would get less than this below. */
const WANTED_HEIGHT = 260;

export function optionDropdownPlacement(windowHeight: number): PlacementOptions {
  return { margin: MARGIN, gap: GAP, enough: Math.min(WANTED_HEIGHT, windowHeight / 2) - MARGIN };
}

/** As wide as the value that it is anchored to, within limits and inside the window. */
export function optionDropdownWidth(anchorWidth: number, windowWidth = window.innerWidth): number {
  const room = windowWidth - 2 * MARGIN;
  return Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, anchorWidth), room > 0 ? room : MIN_WIDTH);
}
