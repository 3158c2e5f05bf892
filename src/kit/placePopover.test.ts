/*
 * Checks the arithmetic of `placePopover` with plain numbers, so no DOM is needed. Each case of
 * the table places one popover in a fixed window and compares only the fields it names. The two
 * tests after it bring windows of their own: one smaller than the popover, and one whose visible
 * part begins further down.
 */
import { describe, expect, it } from 'vitest';
import { type PlacementOptions, placePopover } from './placePopover';

const viewport = { width: 1000, height: 800 };
/**
 * The anchor is 100 wide and 20 high. At a top of 600 its bottom is 620, which leaves 800 - 620 -
 * 4 - 8 = 168 below and 588 above; a height of 300 therefore goes above, at 600 - 4 - 300 = 296.
 */
const anchorAt = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 20 });

describe('placePopover', () => {
  it.each<[string, [number, number], [number, number], PlacementOptions, object]>([
    ['opens below, left edges in line', [200, 100], [240, 300], {}, { side: 'below', top: 124, left: 200 }],
    ['lines up the right edges', [200, 100], [240, 300], { align: 'end' }, { left: 60 }],
    ['centres on the anchor', [200, 100], [240, 300], { align: 'center' }, { left: 130 }],
    ['turns above when below is too small', [200, 600], [240, 300], {}, { side: 'above', top: 296 }],
    ['stays below when above has less room still', [200, 350], [240, 900], {}, { side: 'below', maxHeight: 418 }],
    ['keeps above when that suffices', [200, 400], [240, 300], { side: 'above' }, { side: 'above', top: 96 }],
    [
      'is content with less than its height',
      [200, 500],
      [240, 400],
      { enough: 240 },
      { side: 'below', maxHeight: 268 },
    ],
    ['stays off the right edge', [950, 100], [240, 300], { margin: 10 }, { left: 750 }],
    ['stays off the left edge', [-50, 100], [240, 300], { align: 'end', margin: 10 }, { left: 10 }],
    ['limits the height asked for', [200, 100], [240, 900], { maxHeight: 400 }, { side: 'below', maxHeight: 400 }],
    [
      'moves over its anchor rather than shrink below the least height',
      [200, 390],
      [240, 600],
      { minHeight: 500 },
      { maxHeight: 500, top: 292 },
    ],
    ['keeps a scrolled-away anchor in view', [200, -400], [240, 300], {}, { side: 'below', top: 8 }],
  ])('%s', (_, [left, top], [width, height], options, expected) => {
    expect(placePopover(anchorAt(left, top), { width, height }, viewport, options)).toMatchObject(expected);
  });

  it('fits a window smaller than the popover', () => {
    // The width limit is 360 - 2 * 8 = 344, which leaves only 8 for the left edge. Below the
    // anchor there is room for 300 - 120 - 4 - 8 = 168, and 124 + 168 just reaches the limit of
    // 292.
    const placed = placePopover(anchorAt(20, 100), { width: 500, height: 900 }, { width: 360, height: 300 });
    expect(placed).toMatchObject({ left: 8, maxWidth: 344 });
    expect(placed.top + placed.maxHeight).toBeLessThanOrEqual(292);
  });

  it('stays above a keyboard, and below what is pushed out of sight', () => {
    // The visible part runs from 100 to 500. An anchor at 400 has 400 - 100 - 4 - 8 = 288 above it
    // and only 68 below; one at 120 has 8 above and 348 below.
    const visible = { top: 100, width: 1000, height: 400 };
    const place = (top: number) => placePopover(anchorAt(200, top), { width: 240, height: 900 }, visible);
    expect(place(400)).toMatchObject({ side: 'above', top: 108, maxHeight: 288 });
    expect(place(120)).toMatchObject({ side: 'below', top: 144, maxHeight: 348 });
  });
});
