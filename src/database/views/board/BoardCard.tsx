/*
 * Draws a board card in two layers. The outer one supplies the row's card, its label, the drag
 * handle and the look while it is being dragged; the inner one draws cover, title, preview and
 * badges from the row and the board's settings. The inner layer takes no drag store, so it can be
 * rendered without one.
 */
import { memo } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { getRowContentPreview } from '../../engine/layouts/cards';
import { getCoverImageUrl, withPicturesFirst } from '../../engine/values/media';
import { kindOf } from '../../engine/values/propertyTypes';
import { getPropertyValue } from '../../engine/values/values';
import { CoverImage } from '../cards/CoverImage';
import cards from '../cards/cards.module.css';
import { RowCard } from '../cards/RowCard';
import { RowTitle } from '../cards/RowTitle';
import { previewTextOf, titleOf, useCurrentTexts } from '../cards/rowText';
import { ValueBadge } from '../cards/ValueBadge';
import { DragHandle, type DragStore } from '../dragging/DragArea';
import styles from './board.module.css';
import type { BoardTarget } from './boardDrop';
import type { BoardSettings } from './boardSettings';

/**
 * Longest text asked for in a badge; a checkbox's property name is not cut to it.
 */
const BADGE_LIMIT = 40;

interface CardProps {
  row: DatabaseRow;
  settings: BoardSettings;
}

/** A badge has no label, so a checked checkbox shows its name and an unchecked one nothing. */
function badgeText(row: DatabaseRow, property: SchemaProperty): string {
  // An empty result is meaningful here: the caller drops the badge.
  if (kindOf(property.property_type) !== 'checkbox') return previewTextOf(row, property, BADGE_LIMIT);
  return getPropertyValue(row, property) ? property.property_name : '';
}

export function BoardCardContent({ row, settings }: CardProps) {
  useCurrentTexts();
  const preview = settings.showPreview && getRowContentPreview(row);
  // Texts are worked out before filtering, so an empty value leaves no list item, and a card
  // without any texts gets no list at all.
  const badges = settings.badges
    .map((property) => ({ property, text: badgeText(row, property) }))
    .filter(({ text }) => text);
  // The cover depends on the setting alone, so a row without a picture still renders the cover
  // component. Its empty alt marks the picture as decoration, since the title names the card.
  return (
    <>
      {settings.cover && (
        <CoverImage
          url={getCoverImageUrl(withPicturesFirst(getPropertyValue(row, settings.cover)))}
          alt=""
          className={styles.cover}
        />
      )}
      <RowTitle
        row={row}
        property={settings.title}
        showIcon={settings.showIcon}
        isEditable={false}
        className={styles.title}
      />
      {preview && <p className={cards.description}>{preview}</p>}
      {badges.length > 0 && (
        <ul className={styles.badges} aria-label="Card properties">
          {badges.map(({ property, text }) => (
            <li key={property.property_id} data-card-badge>
              <ValueBadge row={row} property={property} text={text} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Memoized by reference, so passing a fresh settings object on each render would redraw the cards
 * every time.
 */
export const BoardCard = memo(function BoardCard({
  row,
  settings,
  drag,
}: CardProps & { drag: DragStore<BoardTarget> }) {
  // Without a pointer that carries a copy, the card itself shows that it is picked up.
  const dragClass = useStore(drag, ({ id, isKeyboard }) => {
    // Other cards get undefined before and after a drag moves, so a change in the drag store
    // redraws just the cards whose class changes.
    if (id !== row.id) return undefined;
    return isKeyboard ? styles.carried : styles.dragged;
  });
  const title = titleOf(row, settings.title);
  return (
    <RowCard row={row} label={title} className={cx(cards.card, styles.card, dragClass)} data-drag-id={row.id}>
      <BoardCardContent row={row} settings={settings} />
      <DragHandle label={`Drag ${title}`} />
    </RowCard>
  );
});
