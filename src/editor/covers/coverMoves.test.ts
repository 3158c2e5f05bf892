/*
 * Checks how a drag in pixels becomes a position in percent for images of different drawn sizes.
 */
import { expect, test } from 'vitest';
import { computeCoverDragPosition } from './coverMoves';

const BAND = { width: 1000, height: 300 };

// In the first case the image is drawn 1000 by 1000: no room sideways keeps x at 50, and 70 / -700
// takes 10 from y.
test.each([
  ['filling the band', 100, { width: 500, height: 500 }, { x: 50, y: 40 }],
  ['larger than the band', 200, { width: 500, height: 250 }, { x: 40, y: 40 }],
  ['smaller than the band', 50, { width: 500, height: 100 }, { x: 70, y: 85 }],
  ['not loaded yet', 100, { width: 0, height: 0 }, { x: 50, y: 50 }],
])('a cover %s follows the pointer', (_name, zoom, image, { x, y }) => {
  const start = { position_x: 50, position_y: 50, zoom };
  const placement = computeCoverDragPosition(start, { right: 100, down: 70 }, BAND, image);
  expect(placement.position_x).toBeCloseTo(x, 2);
  expect(placement.position_y).toBeCloseTo(y, 2);
});
