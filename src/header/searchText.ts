import { getPageIconDisplay } from '../shared/pageIcons';
import { toPlainText, toTypedText } from '../shared/plainText';
import { shownTextsOf } from '../shared/shownTexts';
import { extractTitle } from '../shared/titles';

/** What the search finds: a page the workspace holds, or a row the server found. */
export interface SearchablePage {
  id: string;
  type?: string;
  title?: unknown;
  icon?: unknown;
  properties?: unknown;
}

export interface SearchTexts {
  /** As it is shown; empty for a page without one. */
  title: string;
  /** What a reader sees of the listed page: as somebody types it, and without accents. */
  typed: string;
  plain: string;
}

const pageTexts = new WeakMap<SearchablePage, SearchTexts>();

/** The searchable texts of a page, cached for each copy of it because every key press reads them. */
export function searchTextsOf(page: SearchablePage): SearchTexts {
  const known = pageTexts.get(page);
  if (known) return known;
  const title = extractTitle(page).trim();
  const icon = getPageIconDisplay(page.icon);
  const all = [title, ...shownTextsOf(page.properties), icon?.type === 'emoji' ? icon.value : ''].join('\n');
  const texts = { title, typed: toTypedText(all), plain: toPlainText(all) };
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
