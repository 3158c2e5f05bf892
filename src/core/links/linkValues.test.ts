/*
 * Pins the fallback from a refused ftp address to the label, and that `allowProtocolLess` admits a
 * bare domain but no `data:` address.
 */
import { expect, it } from 'vitest';
import { parseLinkValue } from './linkValues';

it('falls back to the label when the address is not safe', () => {
  expect(parseLinkValue({ url: 'ftp://a.example', label: 'www.b.example' })).toEqual({
    text: 'www.b.example',
    href: 'https://www.b.example',
  });
  expect(parseLinkValue('a.example', { allowProtocolLess: true }).href).toBe('https://a.example');
  expect(parseLinkValue('data:text/html,x', { allowProtocolLess: true }).href).toBe('');
});
