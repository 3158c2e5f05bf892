/*
 * Checks the rules that turn deployment settings into an API address, a starting AI provider and
 * model, and a tracing share. The functions get their input as arguments, so each case states its
 * own settings instead of depending on those of the build.
 */
import { describe, expect, it } from 'vitest';
import { findApiBase, resolveDefaultAi, traceSampleRate } from './config';

const PRODUCTION = { productionWebOrigin: 'https://app.example.org', productionApiUrl: 'https://api.example.org' };

describe('the address of the REST API', () => {
  it.each([
    { name: 'the server that the page came from', pageOrigin: 'http://127.0.0.1:5024', base: 'http://127.0.0.1:5024' },
    { name: 'a front end under development', pageOrigin: 'http://localhost:3024', base: 'http://localhost:5024' },
    { name: 'the production site', pageOrigin: 'https://app.example.org', base: 'https://api.example.org' },
    { name: 'no page at all', pageOrigin: '', base: 'http://localhost:5024' },
    {
      name: 'a configured address in any spelling',
      pageOrigin: 'https://app.example.org',
      configured: ['https://rest.example.net/api/', 'https://other.example.net'],
      base: 'https://rest.example.net',
    },
    {
      name: 'a phone, for which this machine is out of reach',
      pageOrigin: 'https://localhost',
      configured: ['http://localhost:5024', 'https://rest.example.net/'],
      base: 'https://rest.example.net',
    },
    {
      name: 'a phone with local addresses only',
      pageOrigin: 'https://localhost',
      configured: ['http://127.0.0.1:5024'],
      base: 'https://api.example.org',
    },
  ])('for $name', ({ pageOrigin, configured = [], base }) => {
    expect(findApiBase({ pageOrigin, configured, ...PRODUCTION })).toBe(base);
  });
});

// An unknown provider keeps its name and gets the general fallback model. A model that is given
// wins over the default, after trimming.
it.each([
  ['', '', 'openrouter', 'openrouter/auto'],
  ['Anthropic ', '', 'claude', 'claude-3-5-sonnet-20240620'],
  ['somebody-new', '', 'somebody-new', 'anthropic/claude-3.5-sonnet'],
  ['google', ' my-model ', 'gemini', 'my-model'],
])('the provider "%s" with the model "%s" gives %s, %s', (provider, model, expectedProvider, expectedModel) => {
  expect(resolveDefaultAi(provider, model)).toEqual({ provider: expectedProvider, model: expectedModel });
});

// Unreadable or absent values give 0.02, but an empty string converts to the number 0 and turns
// tracing off.
it('a share of traced pages stays between none and one in twenty', () => {
  expect(['0.5', '-1', 'abc', '0.01', '', undefined].map(traceSampleRate)).toEqual([0.05, 0, 0.02, 0.01, 0, 0.02]);
});
