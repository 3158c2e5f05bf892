/*
 * Draws a database view as one line for each row, with the icon, description and property values
 * that the view's format asks for. Format and schema are read into one settings object, which the
 * lines and the drag preview share. The displayed rows go to SortableRows for dragging and to
 * VirtualList for layout, and both have to get the same array.
 */
import { memo, useMemo } from 'react';
import { useStore } from 'zustand';
import { PageIcon } from '../../../comments/PageIcon';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { findPageIcon } from '../../../shared/pageIcons';
import { getRowDescriptionText } from '../../engine/layouts/cards';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import { getListDensity, getShowDescription, getShowIcon } from '../../engine/layouts/viewFormats';
import { parseTableRowDragId } from '../../session/rows/rowOrder';
import { AddPageButton } from '../cards/AddPageButton';
import cards from '../cards/cards.module.css';
import { PropertyLines } from '../cards/PropertyLines';
import { RowTitle, useEditedRowId } from '../cards/RowTitle';
import { titleOf, viewTitleProperty } from '../cards/rowText';
import { useDragStore } from '../dragging/DragArea';
import { SortableRows, SortableViewItem, type SortTarget } from '../dragging/SortableRows';
import type { DatabaseViewProps } from '../registry';
import { useIndexesOf, VirtualList } from '../scrolling/VirtualList';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import styles from './list.module.css';

const VALUE_LIMIT = 48;
/**
 * VirtualList takes the height of a line from here while the density class styles it, so the two
 * have to agree.
 */
const LINE_HEIGHTS = { compact: 33, comfortable: 41, spacious: 49 };

const readSettings = (format: ViewFormat, schema: readonly SchemaProperty[]) => ({
  title: viewTitleProperty(schema),
  showIcon: getShowIcon(format),
  showDescription: getShowDescription(format),
  previews: getCardProperties('list', schema, format),
});

interface LineProps {
  row: DatabaseRow;
  settings: ReturnType<typeof readSettings>;
}

function LineContent({ row, settings }: LineProps) {
  // False when descriptions are off. An empty text is falsy as well, so no empty paragraph is
  // rendered.
  const description = settings.showDescription && getRowDescriptionText(row);
  return (
    <>
      <div className={styles.main}>
        {settings.showIcon && <PageIcon icon={findPageIcon(row)} />}
        <div className={styles.content}>
          <RowTitle row={row} property={settings.title} showIcon={false} className={styles.title} />
          {description && <p className={cards.description}>{description}</p>}
        </div>{' '}
      </div>
      <PropertyLines isInline row={row} properties={settings.previews} limit={VALUE_LIMIT} className={styles.values} />
    </>
  );
}

/**
 * Skips lines whose row and settings are the same objects as before, which works only while
 * ListView keeps its settings in useMemo.
 */
const ListLine = memo(function ListLine({ row, settings }: LineProps) {
  return (
    <SortableViewItem row={row} label={titleOf(row, settings.title)} className={styles.line}>
      <LineContent row={row} settings={settings} />
    </SortableViewItem>
  );
});

/** One line for each row. */
export function ListView({ view: { format }, properties }: DatabaseViewProps) {
  const rows = useDisplayedRows();
  const settings = useMemo(() => readSettings(format, properties), [format, properties]);
  const density = getListDensity(format);
  const drag = useDragStore<SortTarget>();
  const draggedId = useStore(drag, (state) => parseTableRowDragId(state.id));
  // Looks up the edited and the dragged row by id, so that their indexes follow when the order of
  // the rows changes.
  const kept = useIndexesOf(rows, useEditedRowId(), draggedId);
  // The drag preview repeats these classes to look like a line of the list. It wraps LineContent
  // rather than ListLine, so the dragged row isn't set up as a sortable item a second time.
  const look = cx(styles.list, `notion-db-list-density-${density}`);
  return (
    <div className={look}>
      <SortableRows
        store={drag}
        rows={rows}
        renderPreview={(row) => (
          <div className={cx(look, cards.card, styles.line)}>
            <LineContent row={row} settings={settings} />
          </div>
        )}
      >
        <VirtualList items={rows} itemHeight={LINE_HEIGHTS[density]} kept={kept} holdsPlace>
          {(row) => <ListLine row={row} settings={settings} />}
        </VirtualList>
      </SortableRows>
      <AddPageButton className={styles.add} />
    </div>
  );
}
