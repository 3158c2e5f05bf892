import { useStore } from 'zustand';
import { StatePanel } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { LAYOUTS } from '../../views/registry';
import type { LayoutComponent } from '../../views/useLayoutComponent';
import { LoadingDatabase } from './LoadingDatabase';

function LoadFailure({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <StatePanel
      state="failed"
      heading="h3"
      title={text}
      text="Check your connection and try again."
      onRetry={onRetry}
    />
  );
}

/** The rows in the layout of the current view. */
export function DatabaseBody({ View, hasFailed, retry }: LayoutComponent) {
  const { views, schema, rows, paging, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  const hasRows = useStore(rows, (state) => state.order.length > 0);
  const hasAnswer = useStore(paging, (state) => state.hasAnswer);
  const hasQueryFailed = useStore(paging, (state) => state.hasFailed);
  const layout = view && LAYOUTS[view.view_type];
  if (!view || !layout || properties.length === 0) return null;
  const isWaiting = !hasRows && !hasAnswer;
  // Without this, a database whose rows could not be read would look empty.
  const rowsFailure = hasQueryFailed && isWaiting && (
    <LoadFailure text="The pages of this database could not be loaded" onRetry={() => void actions.retryRows()} />
  );
  if (hasFailed) return <LoadFailure text="This layout could not be loaded" onRetry={retry} />;
  if (!View || (isWaiting && !layout.opensEarly)) return rowsFailure || <LoadingDatabase />;
  return (
    <>
      {rowsFailure}
      <View key={view.id} view={view} properties={properties} />
      {isWaiting && !hasQueryFailed && <LoadingDatabase />}
    </>
  );
}
