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

interface TextRun {
  text: string;
  href?: string;
  page_id?: string;
}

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
