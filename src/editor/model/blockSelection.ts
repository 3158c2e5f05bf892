/** Whole blocks selected by a drag over the page's margin. */
export interface BlockSelection {
  anchorId: string | null;
  focusId: string | null;
  selectedIds: readonly string[];
  isDragging: boolean;
  isSelecting: boolean;
}

export const NO_BLOCK_SELECTION: BlockSelection = {
  anchorId: null,
  focusId: null,
  selectedIds: [],
  isDragging: false,
  isSelecting: false,
};

export function clearBlockSelection(state: BlockSelection): BlockSelection {
  const isClear =
    state.anchorId === null &&
    state.focusId === null &&
    state.selectedIds.length === 0 &&
    !state.isDragging &&
    !state.isSelecting;
  return isClear ? state : NO_BLOCK_SELECTION;
}

export interface BlockRect {
  id: string;
  top: number;
  bottom: number;
}

/** The block that holds the height `y`, else the one whose middle is nearest to it. */
export function findNearestBlockByY(rects: readonly BlockRect[], y: number): BlockRect | null {
  const hit = rects.find((rect) => y >= rect.top && y <= rect.bottom);
  if (hit) return hit;
  let nearest: BlockRect | null = null;
  let distance = Number.POSITIVE_INFINITY;
  for (const rect of rects) {
    const away = Math.abs((rect.top + rect.bottom) / 2 - y);
    if (away < distance) {
      nearest = rect;
      distance = away;
    }
  }
  return nearest;
}
