import type { PlacementOptions } from '../../../kit';

const OPTION_DROPDOWN_MIN_WIDTH = 280;
const OPTION_DROPDOWN_MAX_WIDTH = 320;
const OPTION_DROPDOWN_MARGIN = 8;
const OPTION_DROPDOWN_GAP = 4;
/** The list opens above its value only when it would get less than this below. */
const OPTION_DROPDOWN_HEIGHT = 260;

export function optionDropdownPlacement(windowHeight: number): PlacementOptions {
  return {
    margin: OPTION_DROPDOWN_MARGIN,
    gap: OPTION_DROPDOWN_GAP,
    enough: Math.min(OPTION_DROPDOWN_HEIGHT, windowHeight / 2) - OPTION_DROPDOWN_MARGIN,
  };
}

/** As wide as the value that it is anchored to, within limits and inside the window. */
export function optionDropdownWidth(anchorWidth: number, windowWidth = window.innerWidth): number {
  const room = windowWidth - 2 * OPTION_DROPDOWN_MARGIN;
  return Math.min(
    OPTION_DROPDOWN_MAX_WIDTH,
    Math.max(OPTION_DROPDOWN_MIN_WIDTH, anchorWidth),
    room > 0 ? room : OPTION_DROPDOWN_MIN_WIDTH,
  );
}
