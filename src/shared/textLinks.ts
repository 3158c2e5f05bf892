import { countSameEnds } from './compareTexts';
import type { RichTextSpan } from './records';
import { toSafeHttpUrl } from './safeUrl';

/** A piece of text; `href` is empty for plain text. */
export interface LinkSegment {
  text: string;
  href: string;
}

const urlPattern = /(?:https?:\/\/|www\.)[^\s<>"'`]+/gi;
const openingOf: Record<string, string> = { ')': '(', ']': '[', '}': '{' };

const count = (text: string, character: string) => text.split(character).length - 1;

/** Takes the sentence's own punctuation off the end of an address; brackets stay while they are balanced. */
export function splitTrailingPunctuation(text: string): { url: string; punctuation: string } {
  let end = text.length;
  while (end > 0) {
    const last = text.charAt(end - 1);
    const opening = openingOf[last];
    const url = text.slice(0, end);
    if (opening ? count(url, last) <= count(url, opening) : !'.,!?;:'.includes(last)) break;
    end -= 1;
  }
  return { url: text.slice(0, end), punctuation: text.slice(end) };
}

/** The text in order, with every web address it holds as a segment of its own. Never empty. */
export function splitTextIntoLinkSegments(text: string): LinkSegment[] {
  const segments: LinkSegment[] = [];
  let plainFrom = 0;
  for (const match of text.matchAll(urlPattern)) {
    const { url } = splitTrailingPunctuation(match[0]);
    const href = toSafeHttpUrl(url);
    if (!href) continue;
    if (match.index > plainFrom) segments.push({ text: text.slice(plainFrom, match.index), href: '' });
    segments.push({ text: url, href });
    plainFrom = match.index + url.length;
  }
  if (plainFrom < text.length || segments.length === 0) segments.push({ text: text.slice(plainFrom), href: '' });
  return segments;
}

export function textHasLink(text: string): boolean {
  return splitTextIntoLinkSegments(text).some((segment) => segment.href !== '');
}

type TextRun = Pick<RichTextSpan, 'text' | 'href' | 'page_id'>;

function isPlainRun(run: unknown): run is TextRun {
  if (typeof run !== 'object' || run === null) return false;
  if (!('text' in run) || typeof run.text !== 'string' || !run.text) return false;
  return !('href' in run && run.href) && !('page_id' in run && run.page_id);
}

/** Rich text with the addresses found in its plain runs made into links; marks are kept. */
export function linkifyRichText<Runs>(runs: Runs): Runs;
export function linkifyRichText(runs: unknown): unknown {
  if (!Array.isArray(runs)) return runs;
  const linked = runs.flatMap((run: unknown) => {
    if (!isPlainRun(run) || !textHasLink(run.text)) return [run];
    const { href: _none, ...plain } = run;
    return splitTextIntoLinkSegments(run.text)
      .filter((segment) => segment.text)
      .map(({ text, href }) => (href ? { ...plain, text, href } : { ...plain, text }));
  });
  return linked.length > 0 ? linked : [{ text: '' }];
}

interface TextLink {
  start: number;
  end: number;
  text: string;
  href: string;
}

/** The links of a text. One with words in bold is still one; that of a page has no address here. */
function findLinks(runs: readonly TextRun[]): TextLink[] {
  const links: TextLink[] = [];
  let end = 0;
  for (const { text, href = '', page_id } of runs) {
    const start = end;
    end += text.length;
    const last = links.at(-1);
    if (page_id) links.push({ start, end, text, href: '' });
    else if (href && last?.end === start && last.href === href) Object.assign(last, { end, text: last.text + text });
    else if (href) links.push({ start, end, text, href });
  }
  return links;
}

const scheme = /^(?:https?:\/\/|mailto:)/i;
/** "a.example/b" and "me@a.example" as somebody corrects them, who may be halfway through. */
const shortAddress = /^[^\s:]*[.@]\S*$/;

/** Whether a link says where it leads, though it may leave out what every address begins or ends with. */
function saysTarget({ text, href }: Pick<TextLink, 'text' | 'href'>): boolean {
  const [said, target] = [text, href].map((address) => address.replace(scheme, '').replace(/\/$/, ''));
  return said !== '' && said === target;
}

/** Whether the words of a link are an address, be it another one than it leads to. */
export const isAddress = (link: Pick<TextLink, 'text' | 'href'>): boolean =>
  saysTarget(link) || (!/\s/.test(link.text) && splitTextIntoLinkSegments(link.text)[0]?.href !== '');

/** What the words of a changed address lead to now. */
function linkWords(words: string, earlier: readonly TextLink[]): LinkSegment[] {
  const { href = '' } = earlier[0] ?? {};
  const { url, punctuation } = splitTrailingPunctuation(words);
  const segments = shortAddress.test(words)
    ? [
        { text: url, href: (scheme.exec(href)?.[0] ?? '') + url },
        { text: punctuation, href: '' },
      ]
    : splitTextIntoLinkSegments(words);
  return segments.map((segment) =>
    earlier.some(({ text }) => text === segment.text) ? { ...segment, href } : segment,
  );
}

/** The runs with another link, or none, on a stretch of their text. */
function linkStretch(runs: RichTextSpan[], from: number, to: number, href: string): RichTextSpan[] {
  let reached = 0;
  return runs.flatMap((run) => {
    const { href: _earlier, ...plain } = run;
    const [start = 0, end = 0] = [from, to].map((at) => Math.min(Math.max(at - reached, 0), run.text.length));
    reached += run.text.length;
    if (run.text === '') return [plain];
    if (start === end) return [run];
    const linked = { ...plain, text: run.text.slice(start, end), ...(href && { href }) };
    const parts = [{ ...run, text: run.text.slice(0, start) }, linked, { ...run, text: run.text.slice(end) }];
    return parts.filter(({ text }) => text !== '');
  });
}

/**
 * A changed text with its links as they are meant. An address leads where it says, also once it was corrected, gone on
 * with or replaced by words. A link under other words keeps its own target, and so does an address that stands for
 * another one, until somebody changes it.
 */
export function followAddresses(before: readonly TextRun[], after: RichTextSpan[]): RichTextSpan[] {
  const known = findLinks(before).filter((link) => link.href && isAddress(link));
  if (known.length === 0) return after;
  const [earlierText = '', text = ''] = [before, after].map((runs) => runs.map((run) => run.text).join(''));
  if (earlierText === text) return after;
  const [changedFrom, unchanged] = countSameEnds(earlierText, text);
  const links = findLinks(after);
  let linked = after;
  for (const [index, { start, end, href }] of links.entries()) {
    const earlier = known.filter((link) => link.href === href);
    const rest = text.slice(end, links[index + 1]?.start);
    const goesOn = earlier.some(saysTarget) ? (/^[^\s<>"'`]*/.exec(rest)?.[0].length ?? 0) : 0;
    if (earlier.length === 0 || end + goesOn < changedFrom || start > text.length - unchanged) continue;
    let reached = start;
    for (const words of linkWords(text.slice(start, end + goesOn), earlier)) {
      linked = linkStretch(linked, reached, reached + words.text.length, words.href);
      reached += words.text.length;
    }
  }
  return linked;
}

/** Where two sides have corrected an address, its letters may lead to different places. It leads where it says. */
export function rejoinAddresses(merged: RichTextSpan[]): RichTextSpan[] {
  const links = findLinks(merged).filter((link) => link.href);
  if (links.length < 2) return merged;
  let linked = merged;
  let reached = 0;
  for (const { text, href } of splitTextIntoLinkSegments(merged.map((run) => run.text).join(''))) {
    const [start, end] = [reached, reached + text.length];
    reached = end;
    const isTorn = links.filter((link) => link.start < end && link.end > start).length > 1;
    if (href && isTorn) linked = linkStretch(linked, start, end, href);
  }
  return linked;
}
