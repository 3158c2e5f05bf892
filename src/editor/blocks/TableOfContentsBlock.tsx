/*
 * Draws a table of contents either from entries stored in the block or from the headings of the
 * page around it. The live list starts from the editor's blocks, is then read from the DOM, and is
 * read again when a mutation touches a heading. Stored entries that lead elsewhere than to places
 * in the page take precedence over it. Clicks on links within the page or the app are handled
 * here, and other links are left to the browser.
 */
import { ListTree } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { navigateInApp } from '../../core/links/openLink';
import { cx } from '../../kit/cx';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { toSafeDisplayHref } from '../model/displayMarkup';
import {
  collectTableOfContents,
  pageAround,
  type TableOfContentsEntry,
  tableOfContentsOf,
} from '../model/headingAnchors';
import { useEditor } from '../page/EditorContext';
import { leadToHeading } from '../text/leadTo';

/**
 * Stored entries have no key, so every field has to be treated as possibly absent.
 */
type Entry = Partial<TableOfContentsEntry>;

/**
 * Stored data may have any shape: entries that are not plain objects are dropped, and fields of
 * the wrong type become empty or null.
 */
function storedEntries(block: EditorBlock): Entry[] {
  const { entries } = asRecord(block.properties);
  if (!Array.isArray(entries)) return [];
  return entries.filter(isPlainRecord).map(({ title, href, level }) => ({
    title: typeof title === 'string' ? title : '',
    href: typeof href === 'string' ? href : '',
    level: typeof level === 'number' ? level : null,
  }));
}

/**
 * Lets the hook keep the old array when nothing shown has changed, so React can skip the render.
 */
const sameEntries = (one: readonly Entry[], other: readonly Entry[]) =>
  one.length === other.length &&
  one.every(
    (entry, at) => entry.key === other[at]?.key && entry.title === other[at]?.title && entry.level === other[at]?.level,
  );

/** The room of the blocks that are drawn a moment after the first ones. */
const UNDRAWN = '[data-undrawn-blocks]';

/** The headings of the page around an element, kept up to date at most once a frame. */
function useLiveHeadings(): [TableOfContentsEntry[], React.RefObject<HTMLElement | null>] {
  const { editor } = useEditor();
  const element = useRef<HTMLElement>(null);
  const [headings, setHeadings] = useState(() => tableOfContentsOf(editor.blocks));
  useEffect(() => {
    const page = pageAround(element.current);
    // Zero means that no frame is waiting. However many changes arrive before the next frame, they
    // lead to a single collect.
    let frame = 0;
    const collect = () => {
      frame = 0;
      // Some headings are not in the DOM yet, and reading now would shorten the list. The removal
      // of the placeholder counts as a heading change and brings another collect.
      if (page.querySelector(UNDRAWN)) return;
      const next = collectTableOfContents(page);
      setHeadings((now) => (sameEntries(now, next) ? now : next));
    };
    const isHeadingChange = ({ target, type, addedNodes, removedNodes }: MutationRecord) => {
      // Typing changes a text node, which has no closest(), so its parent element is asked
      // instead.
      const changed = target instanceof Element ? target : target.parentElement;
      if (changed?.closest('[data-heading-level]')) return true;
      if (type !== 'childList') return false;
      // Catches headings that come or go, alone or inside a larger block. The table's own list
      // items match nothing here, so drawing them does not start another round.
      return [...addedNodes, ...removedNodes].some(
        (node) =>
          node instanceof Element &&
          (node.matches(`[data-heading-level], ${UNDRAWN}`) || node.querySelector('[data-heading-level]')),
      );
    };
    const observer = new MutationObserver((changes) => {
      if (frame === 0 && changes.some(isHeadingChange)) frame = requestAnimationFrame(collect);
    });
    observer.observe(page, {
      childList: true,
      subtree: true,
      characterData: true,
      attributes: true,
      attributeFilter: ['id', 'data-anchor-id'],
    });
    // The observer reports later changes only, so the headings already on the page are read once
    // here.
    collect();
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
    };
  }, []);
  return [headings, element];
}

function follow(event: MouseEvent<HTMLElement>, entry: Entry): void {
  const href = entry.href ?? '';
  if (href.startsWith('#')) {
    event.preventDefault();
    leadToHeading(event.currentTarget, entry);
    // Replaces the address instead of adding to it, so Back leaves the page rather than stepping
    // through the headings visited. The existing history state is kept.
    window.history.replaceState(window.history.state, '', href);
  } else if (href.startsWith('/files/editor/')) {
    event.preventDefault();
    navigateInApp(href);
  }
}

export function TableOfContentsBlock({ data, isActive }: { data: EditorBlock; isActive: boolean }) {
  const stored = storedEntries(data);
  const [live, element] = useLiveHeadings();
  // The live list is used when the page has headings and all stored entries are links within the
  // page, which also holds when nothing is stored. A single stored link to somewhere else keeps
  // the whole stored list.
  const entries: Entry[] = live.length > 0 && stored.every((entry) => entry.href?.startsWith('#')) ? live : stored;
  return (
    <nav ref={element} className={cx('table-of-contents-block', isActive && 'active')} aria-label="Table of contents">
      <p className="table-of-contents-title">
        <ListTree aria-hidden size={16} />
        Table of contents
      </p>
      {entries.length === 0 && <p className="table-of-contents-empty">No sections found.</p>}
      <ul>
        {entries.map((entry, index) => {
          // Falls back from the title to the link, and then to a number that counts from 1.
          const text = entry.title || entry.href || `Section ${index + 1}`;
          const href = toSafeDisplayHref(entry.href);
          // Links outside the page and the editor open in a new tab. An entry without a usable
          // link has null here and shows as plain text.
          const isOutside = href !== null && !/^(?:#|\/files\/editor\/)/.test(href);
          // Each level below the first indents by 16 pixels: level 3 gives (3 - 1) * 16 = 32. An
          // entry without a level counts as level 1.
          return (
            <li
              key={entry.key ?? `${index}-${text}`}
              style={{ paddingInlineStart: `${((entry.level ?? 1) - 1) * 16}px` }}
            >
              {href ? (
                <a
                  href={href}
                  {...(isOutside && { target: '_blank', rel: 'noopener noreferrer' })}
                  onClick={(event) => follow(event, entry)}
                >
                  {text}
                </a>
              ) : (
                text
              )}
            </li>
          );
        })}
      </ul>
    </nav>
  );
}
