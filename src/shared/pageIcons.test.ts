/*
 * Pins how a stored icon, given as text, address, record or JSON text, turns into a display type
 * and value, and which holder wins when several have one.
 */
import { expect, it } from 'vitest';
import { findPageIcon, getPageIconDisplay } from './pageIcons';

it.each([
  [' 🌱 ', 'emoji', '🌱'],
  ['https://files.example/icon.png', 'image', 'https://files.example/icon.png'],
  ['/api/platform/storage/media/view?path=icon.png', 'image', '/api/platform/storage/media/view?path=icon.png'],
  [{ type: 'emoji', emoji: '🌱' }, 'emoji', '🌱'],
  ['{"emoji":"🌱"}', 'emoji', '🌱'],
  [{ url: 'https://files.example/icon.png' }, 'image', 'https://files.example/icon.png'],
])('shows the icon %j as an %s', (icon, type, value) => {
  expect(getPageIconDisplay(icon)).toEqual({ type, value });
});

// The record with `url: 'x'` gives null because an address must begin with http:, https: or a
// slash, and it has no emoji to fall back on.
it.each([null, '', ' ', {}, { type: 'file', url: 'x' }])('shows nothing for %j', (icon) => {
  expect(getPageIconDisplay(icon)).toBeNull();
});

it('finds an icon in each place that holds one', () => {
  // The first holder proves precedence, since its own icon beats the one in `properties`. Null and
  // empty icons are falsy, so the search moves on.
  const holders = [
    { icon: '🌱', properties: { icon: '🌳' } },
    { icon: null, metadata: { icon: '🌱' } },
    { icon: '', properties: { icon: '🌱' } },
    { properties: { metadata: { icon: '🌱' } } },
  ];
  for (const holder of holders) expect(findPageIcon(holder)).toBe('🌱');
});
