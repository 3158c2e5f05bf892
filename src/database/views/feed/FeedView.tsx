/*
 * Renders the displayed rows as a virtual list of cards, each with a title, an optional
 * description and a list of property values. The view derives one settings object from its format
 * and schema and passes it to all cards, which are memoized and compare it by identity. Normally
 * the title is a button that opens the row. While the row is being edited, or after its title
 * failed to save, `RowTitle` stands in that place instead.
 */
import { memo, useMemo } from 'react';
import { useStore } from 'zustand';
import { PageIcon } from '../../../comments/PageIcon';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { findPageIcon } from '../../../shared/pageIcons';
import { getRowDescriptionText } from '../../engine/layouts/cards';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import { getShowDescription, getShowIcon } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import { AddPageButton } from '../cards/AddPageButton';
import cards from '../cards/cards.module.css';
import { RowCard } from '../cards/RowCard';
import { RowTitle, useEditedRowId } from '../cards/RowTitle';
import { previewTextOf, titleOf, useCurrentTexts, viewTitleProperty } from '../cards/rowText';
import { ValueBadge } from '../cards/ValueBadge';
import type { DatabaseViewProps } from '../registry';
import { useIndexesOf, VirtualList } from '../scrolling/VirtualList';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import styles from './feed.module.css';

const VALUE_LIMIT = 96;

/**
 * Gathers what a card needs to know about the view, so that it is worked out once and not per row.
 * `FeedCardProps` takes its type from the result, so a field added here reaches the cards without
 * a second declaration.
 */
const readSettings = (format: ViewFormat, schema: readonly SchemaProperty[]) => ({
  title: viewTitleProperty(schema),
  showIcon: getShowIcon(format),
  showDescription: getShowDescription(format),
  previews: getCardProperties('feed', schema, format),
});

interface FeedCardProps {
  row: DatabaseRow;
  settings: ReturnType<typeof readSettings>;
}

const FeedCard = memo(function FeedCard({ row, settings }: FeedCardProps) {
  const { actions, edit, rows } = useDatabaseSession();
  useCurrentTexts();
  // A new page is named in place, and a name that could not be saved offers to be sent again.
  const isEdited = useStore(edit, ({ cell }) => cell?.rowId === row.id);
  // Edits are kept by row and then by property. A gap at either level gives false, and a failed
  // edit of a property other than the title leaves the button in place.
  const hasFailed = useStore(rows, ({ edits }) => edits.get(row.id)?.[settings.title.property_id]?.state === 'failed');
  const title = titleOf(row, settings.title);
  // Is false when descriptions are switched off, and the text is then not even computed.
  const description = settings.showDescription && getRowDescriptionText(row);
  return (
    <RowCard row={row} label={`${title} feed card`} tabIndex={-1} className={cx(cards.card, styles.card)}>
      {isEdited || hasFailed ? (
        <RowTitle
          row={row}
          property={settings.title}
          showIcon={settings.showIcon}
          isEditable={false}
          className={styles.title}
        />
      ) : (
        <button
          type="button"
          className={styles.main}
          aria-description={`Open feed card for ${title}`}
          onClick={(event) => actions.openRow(event, row)}
        >
          <span className={cx(cards.title, styles.title)}>
            {settings.showIcon && <PageIcon icon={findPageIcon(row)} />}
            <span className={cards.titleText}>{title}</span>
          </span>
          {description && <span className={styles.description}>{description}</span>}
        </button>
      )}
      {settings.previews.length > 0 && (
        <dl className={styles.values}>
          {settings.previews.map((property) => {
            // A value without text still gets its line, with the word Empty. Each card therefore
            // has as many value lines as there are previews, which is what the item height counts
            // on: two previews make 80 + 2 * 26 = 132.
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
  // A new object on each render would defeat the `memo` around `FeedCard` and render the cards
  // again whenever the view does.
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
