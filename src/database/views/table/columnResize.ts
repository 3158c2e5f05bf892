/*
 * Resizes a column by dragging its edge. The width is written straight to the column's col element
 * during the drag, without rendering the table, and is queued for the view once at the end.
 */
import type { PointerEvent as ReactPointerEvent } from 'react';
import { followPress } from '../../../kit/hand/pressToDrag';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { clampColumnWidth, setColumnWidth } from '../../engine/layouts/viewFormats';
import type { DatabaseActions } from '../../session/actions';
import { currentViewOf, type ViewStore } from '../../session/stores/viewStore';

/** Follows the pointer with a column's edge: while it moves only the column's own element changes. */
export function startColumnResize(
  event: ReactPointerEvent,
  {
    property,
    isTitle,
    views,
    actions,
  }: {
    property: SchemaProperty;
    isTitle: boolean;
    views: ViewStore;
    actions: Pick<DatabaseActions, 'queueViewFormatUpdate'>;
  },
): void {
  event.preventDefault();
  event.stopPropagation();
  const format = () => currentViewOf(views.getState())?.format ?? {};
  const table = event.currentTarget.closest('table');
  const column = table?.querySelector<HTMLElement>(`col[data-column="${CSS.escape(property.property_id)}"]`);
  const startX = event.clientX;
  // Measured once at the press, so each later width is counted from the same start and small moves
  // do not add up errors.
  const startWidth = clampColumnWidth(Number.parseFloat(column?.style.width ?? ''), isTitle);
  // A press at 500 on a column of 200 gives 230 when the pointer is at 530, within the limits of
  // the clamp.
  const widthAt = (x: number) => clampColumnWidth(startWidth + x - startX, isTitle);

  const show = (width: number) => {
    if (column) column.style.width = `${width}px`;
  };
  followPress(event.nativeEvent, {
    onDrag: () => ({
      follow: ({ clientX }) => show(widthAt(clientX)),
      end(dropped) {
        // A drag that ends without a drop goes back to the starting width, and so saves nothing.
        const width = dropped ? widthAt(dropped.clientX) : startWidth;
        show(width);
        if (width === startWidth) return;
        // The format is read at the drop, so widths changed during the drag are kept.
        const column_widths = setColumnWidth(format(), property.property_id, width, isTitle);
        void actions.queueViewFormatUpdate({ column_widths });
      },
    }),
  });
}
