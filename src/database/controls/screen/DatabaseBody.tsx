import { useState } from 'react';
import { useStore } from 'zustand';
import { Button } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { viewTypeLabel } from '../../session/views/viewRules';
import { DatabaseTable } from '../../views/table/DatabaseTable';
import styles from './screen.module.css';

/** The rows in the layout of the current view. */
export function DatabaseBody() {
  const { views, schema } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const hasProperties = useStore(schema, (state) => state.properties.length > 0);
  const [shownAsTable, setShownAsTable] = useState<string | null>(null);
  if (!view || !hasProperties) return null;
  if (view.view_type === 'table' || shownAsTable === view.id) return <DatabaseTable key={view.id} />;
  return (
    <div className={styles.notice}>
      <p>The layout "{viewTypeLabel(view.view_type)}" cannot be shown yet. Its rows and settings are kept.</p>
      <Button variant="outline" onClick={() => setShownAsTable(view.id)}>
        Show the rows as a table
      </Button>
    </div>
  );
}
