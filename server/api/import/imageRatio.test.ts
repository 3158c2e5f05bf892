/*
 * Gives imageRatio the first bytes of small pictures, each 6 wide and 3 high, and expects 2, or
 * undefined where no size can be read.
 */
import { expect, it } from 'vitest';
import { imageRatio } from './imageRatio';

const base64 = (text: string) => Buffer.from(text, 'base64');
const jpeg = (...segments: string[]) => Buffer.from(`ffd8${segments.join('')}`.replaceAll(' ', ''), 'hex');
/**
 * The height, 0003, stands before the width, 0006. Orientation 6 swaps them, so the same frame
 * gives 3 / 6 = 0.5.
 */
const FRAME = 'ffc0 0011 08 0003 0006';
const exif = (orientation: number) =>
  `ffe1 001e 457869660000 4d4d002a 00000008 0001 0112 0003 00000001 000${orientation} 0000`;

it.each([
  ['a PNG', base64('iVBORw0KGgoAAAANSUhEUgAAAAYAAAADAQMAAACK'), 2],
  ['a GIF', base64('R0lGODlhBgADAPAAAP8AAAAAACH5BAAAAAAALAAA'), 2],
  ['a lossy WebP', base64('UklGRjwAAABXRUJQVlA4IDAAAADQAQCdASoGAAMA'), 2],
  ['a lossless WebP', base64('UklGRhwAAABXRUJQVlA4TA8AAAAvBYAAAAcQ/Y/+'), 2],
  ['an extended WebP', base64('UklGRmAAAABXRUJQVlA4WAoAAAAQAAAABQAAAgAA'), 2],
  ['a photo', jpeg(exif(1), FRAME), 2],
  ['a photo taken upright', jpeg(exif(6), FRAME), 0.5],
  ['a photo that ends early', jpeg('ffe1 00'), undefined],
  ['another kind of file', Buffer.from('<svg/>'), undefined],
])('reads the proportions of %s', (_, head, ratio) => {
  expect(imageRatio(head)).toBe(ratio);
});
