import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { useUserNames } from '../../cells/values/UserDisplay';
import { useDatabaseSession } from '../../session/session';
import { ViewCell } from '../shared/ViewCell';
import styles from './cards.module.css';
import { FileDropArea } from './FileDropArea';
import { InlineValue } from './InlineValue';
import { previewTextOf } from './rowText';

interface PropertyLinesProps {
  row: DatabaseRow;
  properties: readonly SchemaProperty[];
  /** The most characters of a value. */
  limit: number;
  /** Side by side instead of one under the other. */
  isInline?: boolean;
  className?: string;
}

function ShownValue(props: { row: DatabaseRow; property: SchemaProperty; text: string }) {
  const value = <InlineValue {...props} />;
  const { row, property } = props;
  if (property.property_type !== 'files') return value;
  return (
    <FileDropArea rowId={row.id} property={property}>
      {value}
    </FileDropArea>
  );
}

/** The preview properties of a row, each editable in place. */
export function PropertyLines({ row, properties, limit, isInline, className }: PropertyLinesProps) {
  const edits = useStore(useDatabaseSession().rows, (state) => state.edits.get(row.id));
  useUserNames();
  if (properties.length === 0) return null;
  return (
    <dl className={cx(styles.properties, isInline && styles.inline, className)}>
      {properties.map((property) => (
        <div key={property.property_id} className={styles.property}>
          <dt>{property.property_name}:</dt>
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks on a value from opening the row */}
          <dd className="notion-db-cell" title={property.property_name} onClick={(event) => event.stopPropagation()}>
            {/* A value that could not be saved stays a cell, which offers to send it again. */}
            {edits?.[property.property_id]?.state === 'failed' ? (
              <ViewCell rowId={row.id} propertyId={property.property_id} />
            ) : (
              <ShownValue row={row} property={property} text={previewTextOf(row, property, limit)} />
            )}
          </dd>
        </div>
      ))}
    </dl>
  );
}
