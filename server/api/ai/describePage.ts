import { type Links, toParts } from '../export/document';
import { partsToMarkdown, toMarkdown } from '../export/markdown';

export const CURSOR = 'CURSORPOSITION';
/** How much of a long page travels, on each side of the cursor. */
const MAX_SIDE_LENGTH = 60_000;
const MAX_SIDE_BLOCKS = 5000;

/** Addresses of the workspace mean nothing to a model, and signed ones must not leave it. */
const NO_LINKS: Links = {
  theme: 'light',
  page: () => '',
  titleOf: () => undefined,
  file: () => '',
  database: () => null,
};

/** In a text that comes back, mentioned pages keep their links by an address that leads nowhere else. */
export const PAGE_ADDRESS = 'https://page.invalid/';
const PASSAGE_LINKS: Links = { ...NO_LINKS, page: (id) => PAGE_ADDRESS + id };

export interface DescribedPage {
  title: string;
  blocks: unknown[];
  focus: { blockIndex: number; text?: string };
  passage?: unknown[];
}

/** A page in Markdown, around the place where a model's text will go, and the passage that this replaces. */
export function describePage({ title, blocks, focus, passage }: DescribedPage): { page: string; passage: string } {
  const cursor = { type: 'paragraph', children: [{ text: CURSOR }] };
  const place = focus.blockIndex < 0 ? blocks.length : Math.min(blocks.length, focus.blockIndex + 1);
  const marked = blocks
    .toSpliced(place, 0, cursor)
    .slice(Math.max(0, place - MAX_SIDE_BLOCKS), place + MAX_SIDE_BLOCKS);
  const page = toMarkdown({ title }, toParts(marked, NO_LINKS));
  const at = page.indexOf(CURSOR);
  const start = Math.max(0, at - MAX_SIDE_LENGTH);
  const replaced = passage ? partsToMarkdown(toParts(passage, PASSAGE_LINKS)) : (focus.text ?? '');
  return {
    page: (start > 0 ? `# ${title}\n\n[…]` : '') + page.slice(start, at + MAX_SIDE_LENGTH),
    passage: replaced.trim().slice(0, MAX_SIDE_LENGTH),
  };
}
