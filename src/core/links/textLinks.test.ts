/*
 * Checks how addresses are found in text and which stored values may become links. The cases go
 * from splitting plain text, through rich text runs, to single values.
 */
import { describe, expect, it } from 'vitest';
import { parseLinkValue } from './linkValues';
import { toSafeHttpUrl } from './safeUrl';
import { linkifyRichText, splitTextIntoLinkSegments } from './textLinks';

describe('addresses in text', () => {
  it.each([
    ['see (https://a.example/x_(y)).', ['see (', '→https://a.example/x_(y)', ').']],
    ['www.a.example, then', ['→www.a.example', ', then']],
    ['ftp://a.example and javascript:alert(1)', ['ftp://a.example and javascript:alert(1)']],
    ['https://a.example https://b.example!', ['→https://a.example', ' ', '→https://b.example', '!']],
    ['https://', ['https://']],
    ['', ['']],
  ])('%s', (text, expected) => {
    // The arrow marks the parts that carry a link. In the first row the full stop goes, then one
    // bracket, as two closing ones face one opening; the next stays because it is balanced.
    expect(splitTextIntoLinkSegments(text).map((part) => (part.href ? `→${part.text}` : part.text))).toEqual(expected);
  });

  it('keeps marks, and leaves runs alone that are links already', () => {
    // Its text and its target differ on purpose: linking the text again would replace `b.example`
    // with `a.example`.
    const linked = { text: 'https://a.example', href: 'https://b.example' };
    expect(linkifyRichText([{ text: 'go www.a.example', bold: true }, linked])).toEqual([
      { text: 'go ', bold: true },
      { text: 'www.a.example', bold: true, href: 'https://www.a.example' },
      linked,
    ]);
  });
});

describe('link values', () => {
  it.each([
    ['javascript:alert(1)', ''],
    [' JaVaScRiPt:alert(1)', ''],
    ['a.example', ''],
    ['www.a.example', 'https://www.a.example'],
    ['mailto:a@b.example', ''],
  ])('as a web address: %s', (text, expected) => {
    expect(toSafeHttpUrl(text)).toBe(expected);
  });

  it('falls back to the label when the address is not safe', () => {
    expect(parseLinkValue({ url: 'ftp://a.example', label: 'www.b.example' })).toEqual({
      text: 'www.b.example',
      href: 'https://www.b.example',
    });
    expect(parseLinkValue('a.example', { allowProtocolLess: true }).href).toBe('https://a.example');
    expect(parseLinkValue('data:text/html,x', { allowProtocolLess: true }).href).toBe('');
  });
});
