/*
 * Reorders views through two routes that end in the same `reorderViews` call, with the moved id
 * first and the target id second. A drag is one state shared by the entries: its start records the
 * moved id, the entry under the pointer becomes `overId`, and a drop or the end of the drag clears
 * it. The keyboard route keeps no state and looks up the neighbour in the current list of views.
 */
import { type DragEvent, type KeyboardEvent, useState } from 'react';
import { useDatabaseSession } from '../../session/session';

const VIEW_ID_TYPE = 'application/x-talvodocs-view-id';
const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

/** Gives the props with which a tab or a list entry changes places: by dragging, or by Shift and an arrow key. */
export function useViewReorder(onDropped: () => void) {
  const { views, viewList } = useDatabaseSession();
  const [drag, setDrag] = useState<{ id: string; overId: string } | null>(null);
  const indexOf = (viewId: string) => views.getState().views.findIndex(({ id }) => id === viewId);

  return (viewId: string) => ({
    draggable: true,
    'data-drop':
      drag?.overId === viewId && drag.id !== viewId && (indexOf(drag.id) < indexOf(viewId) ? 'after' : 'before'),
    onDragStart(event: DragEvent) {
      event.stopPropagation();
      event.dataTransfer.effectAllowed = 'move';
      for (const type of ['text/plain', VIEW_ID_TYPE]) event.dataTransfer.setData(type, viewId);
      setDrag({ id: viewId, overId: viewId });
    },
    onDragOver(event: DragEvent) {
      // Without a drag begun on one of these entries the event is left alone, so files or text
      // from elsewhere get no drop here.
      if (!drag) return;
      event.preventDefault();
      if (drag.overId !== viewId) setDrag({ ...drag, overId: viewId });
    },
    onDrop(event: DragEvent) {
      if (!drag) return;
      event.preventDefault();
      event.stopPropagation();
      setDrag(null);
      if (drag.id === viewId) return;
      void viewList.reorderViews(drag.id, viewId);
      onDropped();
    },
    onDragEnd: () => setDrag(null),
    onKeyDownCapture(event: KeyboardEvent<HTMLElement>) {
      const step = event.shiftKey ? STEPS[event.key] : undefined;
      // A step before the first view gives index -1, one past the last gives the length; both read
      // undefined, and the key keeps its usual effect.
      const target = step && views.getState().views[indexOf(viewId) + step];
      if (!target) return;
      event.preventDefault();
      event.stopPropagation();
      void viewList.reorderViews(viewId, target.id);
    },
  });
}
