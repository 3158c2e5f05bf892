import type { KeyboardEvent, MouseEvent, PointerEvent, SyntheticEvent } from 'react';
import { flushSync } from 'react-dom';
import { navigateInApp, openLink } from '../../core/links/openLink';
import { buildPagePath } from '../../shared/pagePaths';
import { caretPlaceAt } from './caretGeometry';
import { blockElementOf, leaveCaretHint } from './caretHints';
import { markKey, pressAgain } from './editing';
import { fieldSelection, lengthUpTo } from './fieldCaret';
import { leadToHeading } from './leadTo';

/** From this much travel between press and release on, a click was a text selection. */
const DISPLAY_CLICK_DRAG_THRESHOLD = 4;

const presses = new WeakMap<Element, { x: number; y: number }>();

/** The character of a shown text at a place on the screen. */
function getCaretOffsetFromPoint(text: Element, x: number, y: number): number | null {
  const place = caretPlaceAt(x, y);
  return place && text.contains(place.node) ? lengthUpTo(text, place.node, place.offset) : null;
}

function handleRichTextDisplayClick(event: SyntheticEvent<HTMLElement>, onActivate: () => void): void {
  const link = event.target instanceof Element ? event.target.closest('a') : null;
  const href = link?.getAttribute('href');
  if (link?.dataset.pageId) {
    event.preventDefault();
    event.stopPropagation();
    navigateInApp(buildPagePath(link.dataset.pageId));
    return;
  }
  if (href?.startsWith('#')) {
    event.preventDefault();
    leadToHeading(event.currentTarget, { href });
    return;
  }
  if (href) {
    void openLink(href, { event });
    return;
  }
  const { nativeEvent: click, currentTarget } = event;
  const block = blockElementOf(currentTarget);
  if (block && click instanceof globalThis.MouseEvent && click.detail > 0) {
    const offset = getCaretOffsetFromPoint(currentTarget, click.clientX, click.clientY);
    if (offset !== null) leaveCaretHint(block, { offset });
  }
  onActivate();
}

/**
 * Displayed text is no editor, whether it has the focus or was selected by dragging over it. The first key that would
 * change it makes one, with the same selection or the caret at the end, and works there.
 */
function editByKey(event: KeyboardEvent<HTMLElement>, onActivate: () => void): void {
  const { key, ctrlKey, metaKey, altKey, currentTarget } = event;
  const isCommand = ctrlKey || metaKey;
  const letter = key.toLowerCase();
  const isMark = markKey(event) !== undefined;
  const isInsertion = isCommand ? letter === 'v' : key.length === 1;
  const isRemoval = isCommand ? letter === 'x' : key === 'Backspace' || key === 'Delete';
  const selected = fieldSelection(currentTarget);
  const hasSelection = selected !== null && selected.start !== selected.end;
  const block = blockElementOf(currentTarget);
  if (altKey || !block || !(isInsertion || (hasSelection && (isMark || isRemoval)))) return;
  if (hasSelection) leaveCaretHint(block, { offset: selected.start, end: selected.end });
  flushSync(onActivate);
  // The browser carries out any other key where the focus is now.
  if (!isMark) return;
  event.preventDefault();
  pressAgain(event);
}

interface DisplayOptions {
  /** Names a text that is empty. */
  label?: string;
  /** A button may hold no links: a screen reader would read over them. */
  hasLinks?: boolean;
}

/** Makes displayed text a way into its editor, while links stay links and text stays selectable. */
export function getRichTextDisplayProps(onActivate: () => void, { label, hasLinks = false }: DisplayOptions = {}) {
  return {
    'aria-label': label,
    'data-rich-text-display': '',
    role: hasLinks ? 'group' : 'button',
    tabIndex: 0,
    onPointerDown: (event: PointerEvent<HTMLElement>) => {
      if (event.button === 0) presses.set(event.currentTarget, { x: event.clientX, y: event.clientY });
      else presses.delete(event.currentTarget);
    },
    onPointerCancel: (event: PointerEvent<HTMLElement>) => {
      presses.delete(event.currentTarget);
    },
    onClick: (event: MouseEvent<HTMLElement>) => {
      const press = presses.get(event.currentTarget);
      presses.delete(event.currentTarget);
      const travel = press ? Math.hypot(event.clientX - press.x, event.clientY - press.y) : 0;
      // With Shift, a click selects up to there.
      const isSelecting = event.shiftKey && document.getSelection()?.isCollapsed === false;
      if (travel < DISPLAY_CLICK_DRAG_THRESHOLD && !isSelecting) handleRichTextDisplayClick(event, onActivate);
    },
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      if (event.key !== 'Enter' && event.key !== ' ') {
        editByKey(event, onActivate);
        return;
      }
      event.preventDefault();
      presses.delete(event.currentTarget);
      handleRichTextDisplayClick(event, onActivate);
    },
  };
}
