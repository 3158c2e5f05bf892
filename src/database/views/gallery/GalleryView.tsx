/*
 * Lays the displayed rows out as a grid of cards that can be dragged into another order. The
 * measured width and the card size give the number of columns; the rows, with one null for the add
 * button, are cut into lines of that length, and a virtual list renders the lines. `SortableRows`
 * gets the same rows and column count, so that a vertical key step moves by one line. The drag
 * store is created at this level because the drag area and the choice of kept lines both read it.
 */
import { memo, useMemo } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { chunksOf } from '../../../shared/chunks';
import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { findPageIcon, getPageIconDisplay } from '../../../shared/pageIcons';
import { getRowDescriptionText } from '../../engine/layouts/cards';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import {
  getGalleryCardSize,
  getGalleryImageFit,
  getShowDescription,
  getShowIcon,
} from '../../engine/layouts/viewFormats';
import { getCoverAltText, getCoverImageUrl, withPicturesFirst } from '../../engine/values/media';
import { getPropertyValue } from '../../engine/values/values';
import { parseTableRowDragId } from '../../session/rows/rowOrder';
import { AddPageButton } from '../cards/AddPageButton';
import { CoverImage } from '../cards/CoverImage';
import cards from '../cards/cards.module.css';
import { PropertyLines } from '../cards/PropertyLines';
import { RowTitle, useEditedRowId } from '../cards/RowTitle';
import { titleOf, viewTitleProperty } from '../cards/rowText';
import { useDragStore } from '../dragging/DragArea';
import { SortableRows, SortableViewItem, type SortTarget } from '../dragging/SortableRows';
import type { DatabaseViewProps } from '../registry';
import { useElementWidth } from '../scrolling/useElementSize';
import { useIndexesOf, VirtualList } from '../scrolling/VirtualList';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import styles from './gallery.module.css';

const GAP = 16;
/** In pixels: the narrowest card, and the height of its image. */
const SIZES = {
  small: { width: 220, imageHeight: 120 },
  medium: { width: 280, imageHeight: 160 },
  large: { width: 340, imageHeight: 220 },
};
/** Up to this width a screen shows one card in a line. */
const NARROW_SCREEN = 768;
const VALUE_LIMIT = 70;

function readSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  // An id that is unset or no longer in the schema finds nothing. The title then falls back to the
  // view's title property, while the cover stays undefined.
  const find = (id: unknown) => schema.find(({ property_id }) => property_id === id);
  return {
    title: find(format.title_property) ?? viewTitleProperty(schema),
    cover: find(format.cover_property),
    size: SIZES[getGalleryCardSize(format)],
    fit: getGalleryImageFit(format),
    showIcon: getShowIcon(format),
    showDescription: getShowDescription(format),
    previews: getCardProperties('gallery', schema, format),
  };
}

interface CardProps {
  row: DatabaseRow;
  settings: ReturnType<typeof readSettings>;
}

/**
 * Kept apart from `GalleryCard` because the drag preview draws it too. The preview is not a
 * `SortableViewItem`, so it has no drag handle and no `data-drag-id` that could make it a target
 * itself.
 */
function CardContent({ row, settings }: CardProps) {
  // The address and the alternative text are both read from this reordered value, so the order
  // must be settled before either.
  const cover = withPicturesFirst(getPropertyValue(row, settings.cover));
  const icon = getPageIconDisplay(findPageIcon(row));
  // Only an emoji is handed on. When the alternative text turns out to be that emoji, the fallback
  // gets the emoji style.
  const emoji = icon?.type === 'emoji' ? icon.value : undefined;
  const altText = getCoverAltText(cover, emoji);
  const description = settings.showDescription && getRowDescriptionText(row);
  return (
    <>
      <div className={styles.cover} style={{ height: settings.size.imageHeight }}>
        <CoverImage
          url={getCoverImageUrl(cover)}
          alt={altText}
          className={cx(styles.image, settings.fit === 'contain' && styles.contain)}
          fallback={<span className={cx(altText === emoji && styles.emoji)}>{altText}</span>}
        />
      </div>
      <div className={styles.body}>
        <RowTitle row={row} property={settings.title} showIcon={settings.showIcon} />
        {description && <p className={cards.description}>{description}</p>}
        <PropertyLines row={row} properties={settings.previews} limit={VALUE_LIMIT} />
      </div>
    </>
  );
}

/**
 * Renders again only when its row or the settings object changes, which is why the view memoizes
 * the settings.
 */
const GalleryCard = memo(function GalleryCard({ row, settings }: CardProps) {
  return (
    <SortableViewItem row={row} label={titleOf(row, settings.title)} className={cx(cards.card, styles.card)}>
      <CardContent row={row} settings={settings} />
    </SortableViewItem>
  );
});

/** The rows as a grid of cards. The grid is cut into lines, so that only the visible ones are rendered. */
export function GalleryView({ view: { format }, properties }: DatabaseViewProps) {
  const rows = useDisplayedRows();
  const settings = useMemo(() => readSettings(format, properties), [format, properties]);
  // The frame is always rendered so that it can be measured, but the list waits for a width above
  // 0. Without that wait, the rows would first be cut into lines of one card.
  const [frame, width] = useElementWidth();
  const drag = useDragStore<SortTarget>();
  // n cards need only n - 1 gaps, hence the extra gap on the width. Medium cards in 900 pixels
  // give (900 + 16) / (280 + 16) = 3.09, so 3 columns, which take 872. The lower bound of 1 covers
  // a frame narrower than one card and keeps later divisions by the count valid.
  const fitCount = Math.max(1, Math.floor((width + GAP) / (settings.size.width + GAP)));
  // The narrow case looks at the window and not at the frame: a slim frame on a wide screen still
  // uses the fitted count.
  const columnCount = window.innerWidth <= NARROW_SCREEN ? 1 : fitCount;
  // The null after the last row is the button that adds one.
  const lines = useMemo(
    () => chunksOf([...rows, null], columnCount).map((items, index) => ({ id: String(index), items })),
    [rows, columnCount],
  );
  // Selects the id alone, so the gallery renders when a drag begins or ends and not with each new
  // target.
  const draggedId = useStore(drag, (state) => parseTableRowDragId(state.id));
  const keptRows = useIndexesOf(rows, useEditedRowId(), draggedId);

  return (
    <div ref={frame} className={styles.gallery}>
      <SortableRows
        store={drag}
        rows={rows}
        columnCount={columnCount}
        renderPreview={(row) => (
          <div className={cx(cards.card, styles.card)}>
            <CardContent row={row} settings={settings} />
          </div>
        )}
      >
        {width > 0 && (
          <VirtualList
            items={lines}
            itemHeight={settings.size.imageHeight + 60 + settings.previews.length * 24}
            kept={[...new Set(keptRows.map((index) => Math.floor(index / columnCount)))]}
          >
            {({ items }) => (
              <div className={styles.line} style={{ gridTemplateColumns: `repeat(${columnCount}, minmax(0, 1fr))` }}>
                {items.map((row) =>
                  row ? (
                    <GalleryCard key={row.id} row={row} settings={settings} />
                  ) : (
                    <AddPageButton key="add" className={styles.add} />
                  ),
                )}
              </div>
            )}
          </VirtualList>
        )}
      </SortableRows>
    </div>
  );
}
