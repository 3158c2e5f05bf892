import { useStore } from 'zustand';
import { Button } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { LAYOUTS } from '../../views/registry';
import { useLayoutComponent } from '../../views/useLayoutComponent';
import { LoadingDatabase } from './LoadingDatabase';
import styles from './screen.module.css';

/** The rows in the layout of the current view. */
export function DatabaseBody() {
  const { views, schema, rows, paging } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  const layout = view && LAYOUTS[view.view_type];
  const { View, hasFailed, retry } = useLayoutComponent(layout);
  const hasRows = useStore(rows, (state) => state.order.length > 0);
  const isAnswered = useStore(paging, (state) => state.hasAnswer || state.hasFailed);
  if (!view || !layout || properties.length === 0) return null;
  const isReady = hasRows || isAnswered || layout.opensEarly;
  if (View && isReady) return <View key={view.id} view={view} properties={properties} />;
  if (!hasFailed) return <LoadingDatabase />;
  return (
    <div className={styles.notice} role="alert">
      <p>This layout could not be loaded. Check your connection.</p>
      <Button variant="outline" onClick={retry}>
        Try again
      </Button>
    </div>
  );
}
