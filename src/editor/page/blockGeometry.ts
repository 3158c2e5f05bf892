import { findScrollParent } from '../../kit/edgeScroll';
import type { Placement } from '../model/blockLists';
import type { PopupPosition } from './editorStore';

/** The element of the page's own block (not one nested in it) that holds an element. */
export function topBlockElement(element: Element | null, list: Element): HTMLElement | null {
  let found: HTMLElement | null = null;
  let block = element?.closest<HTMLElement>('[data-block-id]') ?? null;
  while (block && list.contains(block)) {
    found = block;
    block = block.parentElement?.closest<HTMLElement>('[data-block-id]') ?? null;
  }
  return found;
}

/** The page's own block at a height of the window: under it, else the nearest one on screen. */
export function findNearestBlockByY(list: HTMLElement, y: number): HTMLElement | null {
  const bounds = list.getBoundingClientRect();
  const x = Math.min(Math.max(bounds.left + bounds.width / 2, 1), window.innerWidth - 2);
  const top = Math.max(bounds.top, 0);
  const bottom = Math.min(bounds.bottom, window.innerHeight) - 1;
  const start = Math.min(Math.max(y, top), bottom);
  // Between two blocks there may be a gap of a few pixels.
  for (const offset of [0, 6, -6, 12, -12, 24, -24]) {
    for (const element of document.elementsFromPoint(x, start + offset)) {
      const block = list.contains(element) ? topBlockElement(element, list) : null;
      if (block) return block;
    }
  }
  return null;
}

export interface DropPlace {
  besideId: string;
  placement: Placement;
  /** Where to draw the line, in the list's own coordinates. */
  lineTop: number;
}

/** The nearer edge of a block. */
export function dropPlaceBeside(block: HTMLElement, list: HTMLElement, y: number): DropPlace {
  const rect = block.getBoundingClientRect();
  const placement = y < (rect.top + rect.bottom) / 2 ? 'above' : 'below';
  const line = placement === 'above' ? rect.top : rect.bottom;
  return { besideId: block.dataset.blockId ?? '', placement, lineTop: line - list.getBoundingClientRect().top };
}

export function dropPlaceAt(list: HTMLElement, y: number): DropPlace | null {
  const block = findNearestBlockByY(list, y);
  return block && dropPlaceBeside(block, list, y);
}

export const scrollParentOf = (element: Element): HTMLElement =>
  findScrollParent(element, ({ scrollHeight, clientHeight }) => scrollHeight > clientHeight);

/** Where a menu opens that belongs to the text being written. */
export function placeBelowText(text: Element | null | undefined): PopupPosition {
  const rect = text?.getBoundingClientRect();
  return rect ? { top: rect.bottom + 5, left: rect.left } : { top: 12, left: 12 };
}
