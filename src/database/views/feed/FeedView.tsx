import { memo, useMemo } from 'react';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { getRowDescriptionText } from '../../engine/layouts/cards';
import { getListShowDescription, getListShowIcon, getPreviewProperties } from '../../engine/layouts/viewFormats';
import type { DatabaseViewProps } from '../registry';
import { AddPageButton } from '../shared/AddPageButton';
import cards from '../shared/cards.module.css';
import { RowCard } from '../shared/RowCard';
import { RowTitle, useEditedRowId } from '../shared/RowTitle';
import { previewTextOf, titleOf, viewTitleProperty } from '../shared/rowText';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { ValueBadge } from '../shared/ValueBadge';
import { useIndexesOf, VirtualList } from '../shared/VirtualList';
import styles from './feed.module.css';

const VALUE_LIMIT = 96;
const PREVIEW_COUNT = 4;

const readSettings = (format: ViewFormat, schema: readonly SchemaProperty[]) => ({
  title: viewTitleProperty(schema),
  showIcon: getListShowIcon(format),
  showDescription: getListShowDescription(format),
  previews: getPreviewProperties(schema, format, PREVIEW_COUNT),
});

interface FeedCardProps {
  row: DatabaseRow;
  settings: ReturnType<typeof readSettings>;
}

const FeedCard = memo(function FeedCard({ row, settings }: FeedCardProps) {
  const description = settings.showDescription && getRowDescriptionText(row);
  return (
    <RowCard row={row} label={`${titleOf(row, settings.title)} feed card`} className={cx(cards.card, styles.card)}>
      <RowTitle
        row={row}
        property={settings.title}
        showIcon={settings.showIcon}
        isEditable={false}
        className={styles.title}
      />
      {description && <p className={styles.description}>{description}</p>}
      {settings.previews.length > 0 && (
        <dl className={styles.values}>
          {settings.previews.map((property) => {
            const text = previewTextOf(row, property, VALUE_LIMIT);
            return (
              <div key={property.property_id}>
                <dt>{property.property_name}</dt>
                <dd className={cx(!text && cards.muted)}>
                  {text ? <ValueBadge row={row} property={property} text={text} /> : 'Empty'}
                </dd>
              </div>
            );
          })}
        </dl>
      )}
    </RowCard>
  );
});

/** A stream of cards to read. */
export function FeedView({ view: { format }, properties }: DatabaseViewProps) {
  const rows = useDisplayedRows();
  const settings = useMemo(() => readSettings(format, properties), [format, properties]);
  const kept = useIndexesOf(rows, useEditedRowId());
  return (
    <div className={styles.feed}>
      {rows.length === 0 ? (
        <p className={cards.empty}>No feed items</p>
      ) : (
        <div role="feed" aria-label="Database feed view">
          <VirtualList items={rows} itemHeight={80 + settings.previews.length * 26} kept={kept}>
            {(row) => <FeedCard row={row} settings={settings} />}
          </VirtualList>
        </div>
      )}
      <AddPageButton />
    </div>
  );
}
