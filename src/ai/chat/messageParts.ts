// What a message's text is shown as.
import { asRecord, nonEmptyText } from '../../shared/json';

export type MessagePart =
  | { kind: 'markdown'; text: string }
  | { kind: 'image'; source: string; alt: string }
  | { kind: 'video'; source: string };

const CODE = /^ *(`{3,}|~{3,})[\s\S]*?(?:^ *\1|(?![\s\S]))|`[^`\n]+`/gm;
const IMAGE = /!\[([^\]\n]*)\]\(([^)\s]+)[^)\n]*\)/g;
const VIDEO = /\[video:([^\]\n]+)\]/;
/** A blank line or the start of a list item, with text at the left margin after it. */
const BOUNDARY = /\n\n+(?=\S)|\n(?=(?:[-*+]|(?!1\.)\d+\.) )/g;
const MIN_SECTION_LENGTH = 400;

/** The text with its code blanked out, so that an example in a code block is not taken for an image or a boundary. */
const maskCode = (text: string) => text.replace(CODE, (code) => 'x'.repeat(code.length));

/**
 * Cuts Markdown into sections that render the same one by one. While an answer grows, only its last section is parsed
 * again. Link definitions and footnotes reach across sections, so a text with them stays whole.
 */
function toSections(text: string): MessagePart[] {
  const masked = maskCode(text);
  const starts = [0];
  for (const { index, 0: gap } of /^\[[^\]\n]+\]: /m.test(masked) ? [] : masked.matchAll(BOUNDARY)) {
    const next = index + gap.length;
    // A list that numbers every item "1." would start over in a new section.
    if (index - (starts.at(-1) ?? 0) >= MIN_SECTION_LENGTH && !masked.startsWith('1. ', next)) starts.push(next);
  }
  return starts
    .map((start, at) => text.slice(start, starts[at + 1]).trim())
    .flatMap((section) => (section ? [{ kind: 'markdown', text: section }] : []));
}

/** Older answers were stored as a JSON record around their text. */
function unwrapJson(text: string): string {
  if (!text.startsWith('{') || !text.includes('"text":')) return text;
  try {
    return nonEmptyText(asRecord(JSON.parse(text)).text) ?? text;
  } catch {
    return text;
  }
}

export function toMessageParts(stored: string): MessagePart[] {
  const text = unwrapJson(stored);
  const masked = maskCode(text);
  const video = VIDEO.exec(masked);
  if (video) {
    const after = text.slice(video.index + video[0].length);
    return [...toSections(text.slice(0, video.index)), { kind: 'video', source: video[1] ?? '' }, ...toSections(after)];
  }
  // The first image leads the message. Data URLs are megabytes long, so none of them reaches the Markdown parser.
  const images = [...masked.matchAll(IMAGE)].filter((match, at) => at === 0 || match[2]?.startsWith('data:'));
  const rest = images.reduceRight(
    (left, { index, 0: link }) => left.slice(0, index) + left.slice(index + link.length),
    text,
  );
  return [
    ...images.map(([, alt, source = '']): MessagePart => ({ kind: 'image', source, alt: alt || 'Generated image' })),
    ...toSections(rest),
  ];
}
