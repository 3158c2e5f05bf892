import { toPlainText } from '../shared/plainText';
import { extractTitle } from '../shared/titles';

/** What the search finds: a page the workspace holds, or a row the server found. */
export interface SearchablePage {
  id: string;
  type?: string;
  title?: unknown;
  content?: unknown;
  properties?: unknown;
  metadata?: unknown;
}

/** All text in a value, with a blank between its parts. */
export function flattenSearchText(value: unknown, seen = new Set<object>()): string {
  if (typeof value === 'string') return value;
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value !== 'object' || value === null || seen.has(value)) return '';
  seen.add(value);
  let text = '';
  for (const entry of Object.values(value)) {
    const part = flattenSearchText(entry, seen);
    if (part) text += text ? ` ${part}` : part;
  }
  return text;
}

export const normalizeSearchText = (value: unknown): string => toPlainText(flattenSearchText(value).trim());

export interface SearchTexts {
  /** As it is shown; empty for a page without one. */
  title: string;
  /** Everything the page is found by, in its plain form. */
  all: string;
}

const pageTexts = new WeakMap<SearchablePage, SearchTexts>();

/** The searchable texts of a page, cached for each copy of it because every key press reads them. */
export function searchTextsOf(page: SearchablePage): SearchTexts {
  const known = pageTexts.get(page);
  if (known) return known;
  const { title, type, content, properties, metadata } = page;
  const all = [title, type, content, properties, metadata].map((value) => flattenSearchText(value)).join('\n');
  const texts = { title: extractTitle(page).trim(), all: toPlainText(all) };
  pageTexts.set(page, texts);
  return texts;
}

/** Fills the cache for many pages without blocking the main thread; returns the function that cancels it. */
export function prepareSearchTexts(pages: readonly SearchablePage[]): () => void {
  let next = 0;
  let timer = 0;
  const work = () => {
    const until = performance.now() + 8;
    while (next < pages.length && performance.now() < until) {
      for (const page of pages.slice(next, next + 50)) searchTextsOf(page);
      next += 50;
    }
    if (next < pages.length) timer = window.setTimeout(work);
  };
  timer = window.setTimeout(work);
  return () => window.clearTimeout(timer);
}
