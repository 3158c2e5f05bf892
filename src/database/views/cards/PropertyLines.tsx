import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { leadThroughValues } from '../../cells/restingFocus';
import { editedDateConfigOf } from '../../engine/dates/dates';
import { kindOf } from '../../engine/values/propertyTypes';
import styles from './cards.module.css';
import { FileDropArea } from './FileDropArea';
import { InlineValue } from './InlineValue';
import { previewTextOf, tooltipOf, useCurrentTexts } from './rowText';

interface PropertyLinesProps {
  row: DatabaseRow;
  properties: readonly SchemaProperty[];
  /** The most characters of a value. */
  limit: number;
  /** Side by side instead of one under the other. */
  isInline?: boolean;
  /** Where the place of the row tells a part of the values. */
  textOf?: (row: DatabaseRow, property: SchemaProperty, limit: number) => string;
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
export function PropertyLines({
  row,
  properties,
  limit,
  isInline,
  textOf = previewTextOf,
  className,
}: PropertyLinesProps) {
  useCurrentTexts();
  if (properties.length === 0) return null;
  return (
    <dl className={cx(styles.properties, isInline && styles.inline, className)} onKeyDown={leadThroughValues}>
      {properties.map((property) => {
        const name = property.property_name;
        const text = textOf(row, property, limit);
        const told = tooltipOf(row, property, text);
        return (
          <div
            key={property.property_id}
            className={styles.property}
            data-timed={kindOf(property.property_type) === 'date' && editedDateConfigOf(property).needsTime}
          >
            <dt>{name}:</dt>
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks on a value from opening the row */}
            <dd
              className="notion-db-cell"
              title={told === text ? name : `${name}: ${told}`}
              onClick={(event) => event.stopPropagation()}
            >
              <ShownValue row={row} property={property} text={text} />
            </dd>
          </div>
        );
      })}
    </dl>
  );
}
