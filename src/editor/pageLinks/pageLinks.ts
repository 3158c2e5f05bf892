/*
 * Derives what a link shows from a page record, and finds the pages that can be linked.
 * previewOfPage gathers title, icon, type, time and first text into one PageLinkPreview, while the
 * smaller helpers also serve on their own, for records that are only partly known.
 */
import { prepareBlocks } from '../../shared/blocks/pageBlocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import { findPageIcon, getPageIconDisplay } from '../../shared/pageIcons';
import type { PageRecord } from '../../shared/records';
import { findByTitle } from '../../shared/titleSearch';
import { extractTitleFromProperty, UNTITLED } from '../../shared/titles';

export type PageLinkVariant = 'simple' | 'preview';

/** What a link shows of the page that it leads to. */
export interface PageLinkPreview {
  id: string;
  title: string;
  icon: string | null;
  type: string;
  updatedAt?: string;
  contentPreview?: string;
}

/**
 * The cut in previewOfPage and the dots on the card both rest on this length, so they have to
 * share it.
 */
export const PREVIEW_LENGTH = 100;

type TitledPage = Pick<PageRecord, 'title' | 'properties'>;

export function getPageLinkTitle({ title, properties }: TitledPage): string {
  const own = extractTitleFromProperty(asRecord(properties).title);
  // A title property that reads as UNTITLED gives way to the page's own title: "  " in the
  // property and " Own " on the page give "Own". If that is blank too, UNTITLED remains.
  return own === UNTITLED ? title?.trim() || UNTITLED : own;
}

/** An emoji or a picture's address. */
export const getPageLinkIcon = (page: Pick<PageRecord, 'icon' | 'properties'>): string | null =>
  getPageIconDisplay(findPageIcon(page))?.value ?? null;

/** An icon where only a character has room: none for a picture. */
export const characterIcon = (icon: string | null): string | null =>
  getPageIconDisplay(icon)?.type === 'image' ? null : icon;

/**
 * A missing or unknown value becomes 'preview', just as LinkedPage draws a card for whatever is
 * not 'simple'.
 */
export const normalizePageLinkVariant = (value: unknown): PageLinkVariant =>
  value === 'simple' ? 'simple' : 'preview';

function firstText(content: unknown): string {
  for (const { children } of prepareBlocks(content)) {
    // Blocks with nothing but white space are passed over.
    const text = getRichTextPlainText(children).trim();
    if (text !== '') return text;
  }
  return '';
}

export function previewOfPage(page: PageRecord): PageLinkPreview {
  return {
    id: page.id,
    title: page.title?.trim() || UNTITLED,
    icon: getPageLinkIcon(page),
    type: page.type || 'page',
    updatedAt: page.updated_at,
    contentPreview: firstText(page.content).slice(0, PREVIEW_LENGTH),
  };
}

/** Pages without an id cannot be linked. */
export const findLinkablePages = (pages: readonly PageRecord[], search: string): PageRecord[] =>
  findByTitle(
    pages.filter(({ id }) => id),
    search,
    getPageLinkTitle,
  );
