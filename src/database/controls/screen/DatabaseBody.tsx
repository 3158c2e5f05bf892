import type { ComponentType } from 'react';
import { useStore } from 'zustand';
import { StatePanel } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { type DatabaseViewProps, LAYOUTS } from '../../views/registry';
import { RowTitle } from '../../views/shared/RowTitle';
import { LoadingDatabase } from './LoadingDatabase';
import { useSignedPictures } from './useSignedPictures';

/** Who adds a row types its name at once, also while the layout that will show it is still on its way. */
function EarlyName() {
  const { edit, rows, schema } = useDatabaseSession();
  const cell = useStore(edit, (state) => state.cell);
  const row = cell && rows.getRow(cell.rowId);
  const property = cell && schema.getState().byId.get(cell.propertyId);
  return row && property?.property_type === 'title' && <RowTitle key={row.id} row={row} property={property} />;
}

/** The rows in the layout of the current view, which `View` shows once its code has loaded. */
export function DatabaseBody({ View }: { View: ComponentType<DatabaseViewProps> | undefined }) {
  const { views, schema, rows, paging, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  useSignedPictures(properties);
  const hasRows = useStore(rows, (state) => state.order.length > 0);
  const hasAnswer = useStore(paging, (state) => state.hasAnswer);
  const hasQueryFailed = useStore(paging, (state) => state.hasFailed);
  const layout = view && LAYOUTS[view.view_type];
  if (!view || !layout || properties.length === 0) return <span className="database-loading" hidden />;
  const isWaiting = !hasRows && !hasAnswer;
  // Without this, a database whose rows could not be read would look empty.
  const rowsFailure = hasQueryFailed && isWaiting && (
    <StatePanel
      state="failed"
      heading="h3"
      title="The pages of this database could not be loaded"
      text="Check your connection and try again."
      onRetry={() => void actions.retryRows()}
    />
  );
  if (!View || (isWaiting && !layout.opensEarly)) {
    return (
      <>
        <EarlyName />
        {rowsFailure || <LoadingDatabase />}
      </>
    );
  }
  return (
    <>
      {rowsFailure}
      <View key={view.id} view={view} properties={properties} />
      {isWaiting && !hasQueryFailed && <LoadingDatabase />}
    </>
  );
}
