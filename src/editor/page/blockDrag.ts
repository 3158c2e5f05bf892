import { scrollAtEdges } from '../../kit/edgeScroll';
import { followPress } from '../../kit/hand/pressToDrag';
import { type DropPlace, dropPlaceAt, findNearestBlockByY, scrollParentOf } from './blockGeometry';
import type { EditorContextValue } from './EditorContext';

/** In pixels: how far the pointer goes on the handle before a press is no click. */
const HANDLE_WAY = 10;
/** The picture of a drag shows no more of several blocks. */
const MOST_SHOWN = 10;

interface BlockDragOptions {
  /** Null for a block that cannot be moved: the press only opens the menu. */
  blockId: string | null;
  context: EditorContextValue;
  onPress: () => void;
  onDragStart: () => void;
}

/** The line that shows where a block will stand. */
export function createDropLine(list: HTMLElement): { show(top: number): void; remove(): void } {
  const line = document.createElement('div');
  line.className = 'block-drop-line';
  list.append(line);
  return {
    show: (top) => {
      line.style.transform = `translateY(${top}px)`;
      line.style.visibility = 'visible';
    },
    remove: () => line.remove(),
  };
}

/**
 * A layer over the window with a picture of the blocks that follows the pointer. It also gives the pointer its shape:
 * a class on the page would make the browser look at every block again.
 */
function createDragLayer(
  block: HTMLElement,
  moved: readonly HTMLElement[],
  scroller: HTMLElement,
  { clientX, clientY }: PointerEvent,
) {
  const rect = block.getBoundingClientRect();
  const layer = document.createElement('div');
  layer.className = 'block-drag-layer';
  layer.addEventListener('wheel', (event) => scroller.scrollBy(0, event.deltaY), { passive: true });
  const ghost = document.createElement('div');
  ghost.className = 'block-drag-ghost';
  ghost.style.width = `${rect.width}px`;
  ghost.inert = true;
  for (const element of moved.slice(0, MOST_SHOWN)) {
    const content = element.querySelector('[data-block-content]')?.cloneNode(true);
    if (content) ghost.append(content);
  }
  layer.append(ghost);
  document.body.append(layer);
  const offset = { x: rect.left - clientX, y: Math.max(rect.top - clientY, -40) };
  const follow = (event: PointerEvent) => {
    ghost.style.transform = `translate(${event.clientX + offset.x}px, ${event.clientY + offset.y}px)`;
  };
  return { follow, remove: () => layer.remove() };
}

/**
 * Follows a press on a block's handle. Nothing about the page's blocks is measured or drawn anew when a drag starts:
 * the block under the pointer is looked up while it moves, so that the length of the page makes no difference.
 */
export function startBlockDrag(
  start: PointerEvent,
  { blockId, context, onPress, onDragStart }: BlockDragOptions,
): void {
  const handle = start.target instanceof Element ? start.target : null;
  const list = handle?.closest<HTMLElement>('.block-editor-container');
  const block = handle?.closest<HTMLElement>('[data-block-id]');
  if (!list || !block) return;

  const begin = (event: PointerEvent, id: string) => {
    const { editor, operations } = context;
    onDragStart();
    editor.store.pinControls(id);
    const moved = operations
      .draggedIds(id)
      .map((movedId) => document.getElementById(`block-${movedId}`))
      .filter((element) => element !== null);
    for (const element of moved) element.classList.add('block-container-dragging');
    const line = createDropLine(list);
    const scroller = scrollParentOf(list);
    const layer = createDragLayer(block, moved, scroller, start);
    let place: DropPlace | null = null;
    let last = event;

    const find = () => {
      place = dropPlaceAt(list, last.clientY);
      if (place) line.show(place.lineTop);
    };
    const endScroll = scrollAtEdges(scroller, start.clientY, () => last.clientY, { onScroll: find });

    /** An image held over the middle of a callout goes into it. */
    const calloutUnderPointer = () => {
      const over = findNearestBlockByY(list, last.clientY);
      const rect = over?.getBoundingClientRect();
      const isImage = block.dataset.blockType === 'image';
      if (!isImage || !over || !rect || over.dataset.blockType !== 'callout') return null;
      const margin = Math.min(12, rect.height / 4);
      const isInside = last.clientY > rect.top + margin && last.clientY < rect.bottom - margin;
      return isInside ? (over.dataset.blockId ?? null) : null;
    };

    return {
      follow: (next: PointerEvent) => {
        last = next;
        layer.follow(next);
        find();
      },
      end: (dropped: PointerEvent | null) => {
        endScroll();
        line.remove();
        layer.remove();
        for (const element of moved) element.classList.remove('block-container-dragging');
        editor.store.pinControls(null);
        if (!dropped) return;
        const callout = moved.length === 1 && calloutUnderPointer();
        if (callout && operations.moveImageIntoCallout(id, callout)) return;
        if (place) operations.dropBlock(id, place.besideId, place.placement);
      },
    };
  };

  followPress(start, {
    way: HANDLE_WAY,
    onDrag: (event) => (blockId === null || context.editor.isLocked ? null : begin(event, blockId)),
    onClick: onPress,
  });
}
