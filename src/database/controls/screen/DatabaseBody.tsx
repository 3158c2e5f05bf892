import { type ComponentType, type KeyboardEvent, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { Text, tabStopsOf } from '../../../kit';
import { layoutOf, showsRows } from '../../engine/layouts/layouts';
import { getVisiblePropertyIds } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { RowTitle } from '../../views/cards/RowTitle';
import type { DatabaseViewProps } from '../../views/registry';
import { useNewRow } from '../../views/shared/useNewRow';
import { ViewCell } from '../../views/shared/ViewCell';
import { nextCell } from '../../views/table/cellNavigation';
import styles from './screen.module.css';
import { useSignedPictures } from './useSignedPictures';

/**
 * Who adds a row types its name at once, also while the layout that will show it is still on its way. Where that is a table,
 * Tab leads on to the other values.
 */
function EarlyCell() {
  const { edit, rows, schema, views, actions } = useDatabaseSession();
  const cell = useStore(edit, (state) => state.cell);
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A date or a select takes no focus by itself.
    if (cell && document.activeElement === document.body && box.current) tabStopsOf(box.current)[0]?.focus();
  }, [cell]);
  const row = cell && rows.getRow(cell.rowId);
  const property = cell && schema.getState().byId.get(cell.propertyId);
  if (!row || !property) return null;

  const leadOn = (event: KeyboardEvent) => {
    const view = currentViewOf(views.getState());
    if (event.key !== 'Tab' || layoutOf(view)?.shows !== 'columns') return;
    const next = nextCell([row.id], getVisiblePropertyIds(schema.getState().properties, view), cell, event);
    if (next === null || typeof next === 'string') return;
    event.preventDefault();
    actions.moveTo(next);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are pressed in the editor inside
    <div ref={box} onKeyDown={leadOn}>
      {property.property_type === 'title' ? (
        <RowTitle key={row.id} row={row} property={property} />
      ) : (
        <div key={property.property_id} className={styles.earlyValue}>
          <Text type="secondary">{property.property_name}</Text>
          <ViewCell rowId={row.id} propertyId={property.property_id} />
        </div>
      )}
    </div>
  );
}

/** The rows in the layout of the current view, which `View` shows once its code has loaded. */
export function DatabaseBody({ View }: { View: ComponentType<DatabaseViewProps> | undefined }) {
  const { views, schema, rows, paging } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  useSignedPictures(properties);
  const hasRows = useStore(rows, (state) => state.order.length > 0);
  const hasAnswer = useStore(paging, (state) => state.hasAnswer);
  const layout = layoutOf(view);
  const isDrawn = View !== undefined && (hasRows || hasAnswer || layout?.opensEarly === true);
  useNewRow(isDrawn);
  if (!view || !layout || properties.length === 0) return null;
  if (!isDrawn) return <EarlyCell />;
  return (
    <>
      {/* A new row opens beside such a view, but while the server is away it has no other place for its name. */}
      {!showsRows(view) && <EarlyCell />}
      <View key={view.id} view={view} properties={properties} />
    </>
  );
}
