import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { leadThroughValues } from '../../cells/restingFocus';
import { useUserNames } from '../../cells/values/UserDisplay';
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
  useUserNames();
  if (properties.length === 0) return null;
  return (
    <dl className={cx(styles.properties, isInline && styles.inline, className)} onKeyDown={leadThroughValues}>
      {properties.map((property) => (
        <div key={property.property_id} className={styles.property}>
          <dt>{property.property_name}:</dt>
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks on a value from opening the row */}
          <dd className="notion-db-cell" title={property.property_name} onClick={(event) => event.stopPropagation()}>
            <ShownValue row={row} property={property} text={previewTextOf(row, property, limit)} />
          </dd>
        </div>
      ))}
    </dl>
  );
}
