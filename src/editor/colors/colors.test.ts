/*
 * These cases check how color tokens are read and turned into CSS values and hexes, how a readable
 * text color is picked, and how colors are stored on blocks and read back. Blocks are built by
 * hand and passed through the real functions, with no mocks. Several cases feed the result of one
 * function into the next, so that a write and the read after it are checked as a pair.
 */
import { describe, expect, it } from 'vitest';
import {
  DARK_TEXT,
  getReadableTextColor,
  normalizeColorToken,
  readBlockAppearance,
  resolveColorTokenHex,
} from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { getCalloutPaint } from '../blocks/calloutLook';
import { applyColorToBlocks, colorTokenToCssValue, getSelectionColorState, setBlockAppearanceColor } from './colors';

const blue = { kind: 'preset', id: 'blue' } as const;
const red = { kind: 'preset', id: 'red' } as const;
const block = (id: string, type: string, properties?: EditorBlock['properties']): EditorBlock => ({
  id,
  type,
  ...(properties && { properties }),
});

describe('color tokens', () => {
  // A token passes only with a known preset id or a six-digit hex, which comes back in capitals
  // and without extra keys. The id 'toString' is here because every plain object inherits that
  // name, so a careless lookup in a table of presets would find it.
  it.each([
    [{ kind: 'preset', id: 'green' }, null],
    [{ kind: 'preset', id: 'toString' }, null],
    [
      { kind: 'custom', hex: '#abcdef', extra: 1 },
      { kind: 'custom', hex: '#ABCDEF' },
    ],
    [{ kind: 'custom', hex: '#abc' }, null],
    [{ kind: 'custom', hex: 'red;background:url(x)' }, null],
    ['blue', null],
  ])('reads %o', (value, token) => {
    expect(normalizeColorToken(value)).toEqual(token);
  });

  it('follows the theme', () => {
    expect(colorTokenToCssValue(blue, 'text')).toBe('var(--editor-color-blue-text)');
    expect(resolveColorTokenHex(blue, 'background', 'dark')).toBe('#253B4D');
  });

  // The ratios are compared as text with two decimals. AA asks for at least 4.5 for normal text,
  // so white on #7A7A7A fails with 4.29 although it is still the color returned, and #6F6F6F
  // passes with 5.02.
  it.each([
    ['#FFFFFF', '#1B2232', '15.89', true],
    ['#7A7A7A', '#FFFFFF', '4.29', false],
    ['#6F6F6F', '#FFFFFF', '5.02', true],
  ])('writes readably on %s', (background, color, ratio, meetsAA) => {
    const readable = getReadableTextColor(background);
    expect([readable?.color, readable?.ratio.toFixed(2), readable?.meetsAA]).toEqual([color, ratio, meetsAA]);
  });
});

describe('colors of blocks', () => {
  it('writes dark on the light colors of imported callouts, unless the text has its own', () => {
    const callout = block('a', 'callout', { color: 'teal', backgroundColor: 'default' });
    expect(getCalloutPaint(callout)).toMatchObject({ background: 'rgba(232, 241, 236, 1)', color: DARK_TEXT });
    const own = { color: 'teal', backgroundColor: 'default', appearance: { textColor: red } };
    expect(getCalloutPaint(block('a', 'callout', own)).color).toBeUndefined();
  });

  it("reads a callout's old color until a color is set", () => {
    const callout = block('a', 'callout', { color: 'blue_background', icon: '💡' });
    expect(readBlockAppearance(callout)).toEqual({ backgroundColor: blue });
    // Setting the text color drops the old blue background instead of carrying it over. Clearing
    // the text color afterwards removes the whole appearance and does not bring the blue back.
    const colored = setBlockAppearanceColor(callout, 'textColor', red);
    expect(colored.properties).toEqual({ icon: '💡', appearance: { textColor: red } });
    expect(setBlockAppearanceColor(colored, 'textColor', null).properties).toEqual({ icon: '💡' });
  });

  it('colors a selection and says what it skipped', () => {
    const blocks = [block('a', 'paragraph'), block('b', 'image'), block('c', 'paragraph')];
    const result = applyColorToBlocks(blocks, ['a', 'b'], 'textColor', blue);
    expect([result.updatedCount, result.skippedCount]).toEqual([1, 1]);
    // The comparison is by identity: a skipped block must remain the same object, not an equal
    // copy.
    expect(result.blocks[1]).toBe(blocks[1]);
    expect(getSelectionColorState(result.blocks, ['a', 'b'], 'textColor')).toEqual({ mixed: false, value: blue });
    // Block c was not selected when blue was applied, so it has no color, and blue beside no color
    // counts as mixed.
    expect(getSelectionColorState(result.blocks, ['a', 'c'], 'textColor')).toEqual({ mixed: true, value: null });
  });
});
