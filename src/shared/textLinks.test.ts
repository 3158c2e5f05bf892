/*
 * Checks how web addresses in text become links and how those links follow later edits. Addresses
 * are first cut out of plain text, then linked inside rich text runs, then followed from one state
 * of a text to the next. The edit cases use a bracket notation that `read` turns into runs and
 * `write` turns back, so that both states fit in a table row. The last table tests `toSafeHttpUrl`
 * alone, whose empty result makes the splitter leave a match as plain text.
 */
import { describe, expect, it } from 'vitest';
import type { RichTextSpan } from './records';
import { toSafeHttpUrl } from './safeUrl';
import { followAddresses, linkifyRichText, splitTextIntoLinkSegments } from './textLinks';

describe('addresses in text', () => {
  it.each([
    ['see (https://a.example/x_(y)).', ['see (', '→https://a.example/x_(y)', ').']],
    ['www.a.example, then', ['→www.a.example', ', then']],
    ['ftp://a.example and javascript:alert(1)', ['ftp://a.example and javascript:alert(1)']],
    ['https://a.example https://b.example!', ['→https://a.example', ' ', '→https://b.example', '!']],
    ['https://', ['https://']],
    ['', ['']],
  ])('%s', (text, expected) => {
    expect(splitTextIntoLinkSegments(text).map((part) => (part.href ? `→${part.text}` : part.text))).toEqual(expected);
  });

  // The second run shows one address and leads to another: its own `href` wins, and the run comes
  // back as it was.
  it('keeps marks, and leaves runs alone that are links already', () => {
    const linked = { text: 'https://a.example', href: 'https://b.example' };
    expect(linkifyRichText([{ text: 'go www.a.example', bold: true }, linked])).toEqual([
      { text: 'go ', bold: true },
      { text: 'www.a.example', bold: true, href: 'https://www.a.example' },
      linked,
    ]);
  });
});

/** Reads "See [words](target)". */
const read = (text: string): RichTextSpan[] =>
  [...text.matchAll(/\[([^\]]*)\]\(([^)]*)\)|[^[]+/g)].map(([all, words, href]) =>
    href === undefined ? { text: all } : { text: words ?? '', href },
  );
/**
 * Neighbouring runs with the same link are not joined, so the written form also shows where a run
 * was cut.
 */
const write = (runs: RichTextSpan[]) => runs.map(({ text, href }) => (href ? `[${text}](${href})` : text)).join('');

// When `/3` is typed behind the room's address, the stretch to link grows by two characters. Both
// runs get the longer target but stay two runs, hence two pairs of brackets.
describe('the link of an address', () => {
  const room = 'https://a.example/room/12';
  it.each([
    [
      'is corrected',
      `[${room}](${room}) now`,
      `[https://b.example](${room}) now`,
      '[https://b.example](https://b.example) now',
    ],
    [
      'goes on behind it',
      `[${room}](${room}) now`,
      `[${room}](${room})/3 now`,
      `[${room}](${room}/3)[/3](${room}/3) now`,
    ],
    ['ends with the sentence', `[${room}](${room})`, `[${room}.](${room})`, `[${room}](${room}).`],
    ['begins behind new words', `[${room}](${room})`, `[See ${room}](${room})`, `See [${room}](${room})`],
    ['goes with the address', `[${room}](${room})`, `[The room](${room})`, 'The room'],
    ['goes with its last letter', `[${room}](${room})`, `[](${room})`, ''],
    [
      'needs no scheme',
      '[a.example/1](http://a.example/1)',
      '[a.example/2](http://a.example/1)',
      '[a.example/2](http://a.example/2)',
    ],
    [
      'may lead to a mailbox',
      '[me@a.example](mailto:me@a.example)',
      '[us@a.example](mailto:me@a.example)',
      '[us@a.example](mailto:us@a.example)',
    ],
    [
      'stays when other words change',
      '[https://a.example](https://a.example/)x y',
      '[https://a.example](https://a.example/)x z',
      null,
    ],
    ['stays under other words', '[Room](https://a.example) now', '[Rooms](https://a.example) now', null],
    [
      'stays under an address with words',
      '[https://a.example b](https://c.example)',
      '[https://a.example d](https://c.example)',
      null,
    ],
    [
      'may name another one',
      '[https://a.example](https://b.example) now',
      '[https://a.example](https://b.example), now',
      null,
    ],
    [
      'names no other one once changed',
      '[https://a.example](https://b.example)',
      '[https://a.example/1](https://b.example)',
      '[https://a.example/1](https://a.example/1)',
    ],
    ['is no name with a dot', '[Node.js](https://node.example)', '[Node.jsx](https://node.example)', null],
  ])('%s', (_what, before, after, linked) => {
    // A null in the table means that the edited runs must keep the links they came with.
    expect(write(followAddresses(read(before), read(after)))).toBe(linked ?? after);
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
});
