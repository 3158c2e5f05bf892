import { findHeadingAnchorElement, pageAround, type TableOfContentsEntry } from '../model/headingAnchors';

/** By then, what stands above the target has been loaded. */
const LONGEST_MS = 5000;
const OWN_MOVES = ['wheel', 'touchmove', 'pointerdown', 'keydown'];

/**
 * Parts of a long page that never came into sight have a guessed height. They get their true one, or the target would move
 * away while the page scrolls to it.
 */
function measureParts(page: HTMLElement, target: Element): void {
  const parts = [...page.querySelectorAll<HTMLElement>('.block-chunk')].filter(
    (part) =>
      part.compareDocumentPosition(target) === Node.DOCUMENT_POSITION_FOLLOWING &&
      part.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }) === false,
  );
  for (const { style } of parts) style.contentVisibility = 'visible';
  const heights = parts.map(({ offsetHeight }) => offsetHeight);
  for (const [at, { style }] of parts.entries()) {
    style.contentVisibility = '';
    style.containIntrinsicSize = `auto ${heights[at]}px`;
  }
}

/**
 * Scrolls to an element of a page as soon as it is drawn, and until it stays where it belongs, as what lies above it may
 * still be loaded. Whoever scrolls or does something else meanwhile is left alone. Returns how to end it.
 */
export function leadTo(page: HTMLElement, find: () => Element | null, place: ScrollIntoViewOptions): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  const end = () => ending.abort();
  const begin = () => {
    const target = find();
    if (!target) return;
    drawing.disconnect();
    measureParts(page, target);
    // It reports the sizes that it finds at first, too.
    const sizes = new ResizeObserver(() => target.scrollIntoView(place));
    for (let part: Element | null = page; part; part = part.parentElement) sizes.observe(part);
    const timer = setTimeout(end, LONGEST_MS);
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      sizes.disconnect();
    });
  };
  const drawing = new MutationObserver(begin);
  drawing.observe(page, { childList: true });
  signal.addEventListener('abort', () => drawing.disconnect());
  for (const move of OWN_MOVES) document.addEventListener(move, end, { capture: true, passive: true, signal });
  begin();
  return end;
}

/** Follows a link to a heading of the page that the link stands in. */
export function leadToHeading(link: Element, heading: Partial<TableOfContentsEntry>): void {
  const page = pageAround(link);
  leadTo(page, () => findHeadingAnchorElement(heading, page), { behavior: 'smooth', block: 'start' });
}

/** The block that the address leads to. */
export const linkedBlockId = (): string | null => /^#block-(.+)$/.exec(window.location.hash)?.[1] ?? null;

/** Leads to the block or heading that the address names, now and when a link on the page itself is followed. */
export function followAddress(firstBlock: Element | null): () => void {
  const page = pageAround(firstBlock);
  let end = () => {};
  const follow = () => {
    end();
    const { hash } = window.location;
    const find = () => {
      const named = document.getElementById(hash.slice(1));
      if (!page.contains(named)) return findHeadingAnchorElement({ href: hash }, page);
      if (linkedBlockId()) named?.classList.add('block-container-linked');
      return named;
    };
    if (hash.length > 1) end = leadTo(page, find, { block: 'center' });
  };
  // Whoever goes back, as from a row's page, stays where they are.
  const onNavigation = (event: Event) => event.isTrusted || follow();
  follow();
  window.addEventListener('popstate', onNavigation);
  return () => {
    end();
    window.removeEventListener('popstate', onNavigation);
  };
}
