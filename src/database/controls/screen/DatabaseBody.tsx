import { useState } from 'react';
import { useStore } from 'zustand';
import { Button } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { viewTypeLabel } from '../../session/views/viewRules';
import { LAYOUTS } from '../../views/registry';
import { useLayoutComponent } from '../../views/useLayoutComponent';
import { LoadingDatabase } from './LoadingDatabase';
import styles from './screen.module.css';

/** The rows in the layout of the current view. */
export function DatabaseBody() {
  const { views, schema } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  const [shownAsTable, setShownAsTable] = useState<string | null>(null);
  const layout = view && LAYOUTS[shownAsTable === view.id ? 'table' : view.view_type];
  const { View, hasFailed, retry } = useLayoutComponent(layout);
  if (!view || properties.length === 0) return null;
  if (View) return <View key={view.id} view={view} properties={properties} />;
  if (hasFailed) {
    return (
      <div className={styles.notice} role="alert">
        <p>This layout could not be loaded. Check your connection.</p>
        <Button variant="outline" onClick={retry}>
          Try again
        </Button>
      </div>
    );
  }
  if (layout) return <LoadingDatabase />;
  return (
    <div className={styles.notice}>
      <p>The layout "{viewTypeLabel(view.view_type)}" cannot be shown yet. Its rows and settings are kept.</p>
      <Button variant="outline" onClick={() => setShownAsTable(view.id)}>
        Show the rows as a table
      </Button>
    </div>
  );
}
