import { getNestedBlocks } from '../../shared/blocks/blocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { nonEmptyText } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { isClosed } from './textRange';

export interface TableOfContentsEntry {
  title: string;
  href: string;
  level: number | null;
  key: string;
}

function slugifyHeadingAnchor(text: string, fallback = 'heading'): string {
  const slug = text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9\s-]/g, '')
    .trim()
    .replace(/[\s-]+/g, '-')
    .replace(/^-+|-+$/g, '');
  return slug === '' ? fallback : slug;
}

export function getHeadingAnchorId(text: string, blockId?: string): string {
  return slugifyHeadingAnchor(text, '') || (blockId ? `heading-${blockId}` : 'heading');
}

/** The anchor of a heading block: the one it was given, else the one its text makes. */
export function headingAnchor(block: EditorBlock): string {
  return (
    nonEmptyText(block.properties?.anchor_id) ?? getHeadingAnchorId(getRichTextPlainText(block.children), block.id)
  );
}

function normalizeHeadingAnchor(anchor: string): string {
  const text = anchor.replace(/^#/, '').trim();
  let decoded = text;
  try {
    decoded = decodeURIComponent(text);
  } catch {
    // A "%" that escapes nothing is a character like any other.
  }
  return slugifyHeadingAnchor(decoded, '');
}

const headingsIn = (root: ParentNode) => Array.from(root.querySelectorAll<HTMLElement>('[data-heading-level]'));

/** Headings with the same text have the same anchor, so the position tells them apart. */
const headingKey = (id: string, position: number) => `${id}-${position}`;

const toEntry = (text: string, id: string, level: unknown, position: number): TableOfContentsEntry[] => {
  const title = text.trim();
  if (title === '' || id === '') return [];
  return [{ title, href: `#${id}`, level: Number(level) || null, key: headingKey(id, position) }];
};

const anchorOf = ({ id, dataset }: HTMLElement) => id || dataset.anchorId || '';

export function collectTableOfContents(root: ParentNode = document): TableOfContentsEntry[] {
  return headingsIn(root).flatMap((heading, position) => {
    // An empty heading shows its placeholder, which is no title.
    const title = heading.dataset.empty ? '' : (heading.textContent ?? '');
    return toEntry(title, anchorOf(heading), heading.dataset.headingLevel, position);
  });
}

/** The same entries from the blocks themselves, for a page that is not drawn to its end yet. */
export function tableOfContentsOf(blocks: readonly EditorBlock[]): TableOfContentsEntry[] {
  const withNested = (block: EditorBlock): EditorBlock[] =>
    isClosed(block) ? [block] : [block, ...getNestedBlocks(block).flatMap(withNested)];
  return blocks
    .flatMap(withNested)
    .filter(({ type }) => type.startsWith('heading-'))
    .flatMap((heading, position) =>
      toEntry(getRichTextPlainText(heading.children), headingAnchor(heading), heading.type.at(-1), position),
    );
}

/** The page around an element. Elsewhere on the screen, other things may bear a heading's name as their id. */
export const pageAround = (element: Element | null): HTMLElement =>
  element?.closest<HTMLElement>('.block-editor-container') ?? document.body;

export function findHeadingAnchorElement(
  entry: Partial<TableOfContentsEntry>,
  root: ParentNode = document,
): HTMLElement | null {
  const headings = headingsIn(root);
  const own = headings.find((heading, position) => headingKey(anchorOf(heading), position) === entry.key);
  if (own) return own;
  const anchor = entry.href?.startsWith('#') ? entry.href.slice(1) : '';
  const title = (entry.title ?? '').trim();
  const exact = [anchor, getHeadingAnchorId(title, anchor), title && `heading-${title}`];
  const normalized = [
    normalizeHeadingAnchor(anchor),
    slugifyHeadingAnchor(title, ''),
    anchor && normalizeHeadingAnchor(`heading-${anchor}`),
  ].filter((candidate) => candidate !== '');

  const withId = Array.from(root.querySelectorAll<HTMLElement>('[id]'));
  for (const candidate of exact.filter((id) => id !== '')) {
    const element = withId.find(({ id }) => id === candidate);
    if (element) return element;
  }
  for (const candidate of normalized) {
    const element = withId.find(({ id }) => normalizeHeadingAnchor(id) === candidate);
    if (element) return element;
  }
  return (
    headings.find((heading) =>
      [
        slugifyHeadingAnchor(heading.textContent ?? '', ''),
        normalizeHeadingAnchor(heading.dataset.anchorId || heading.id),
      ].some((candidate) => candidate !== '' && normalized.includes(candidate)),
    ) ?? null
  );
}
