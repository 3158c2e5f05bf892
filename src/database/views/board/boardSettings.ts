/*
 * Reads a view's format and the schema into the settings that the board, its columns and its cards
 * share. Properties are looked up afresh from the schema, so an id that it no longer holds gives
 * no group or another cover.
 */
import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isBoardGroupProperty } from '../../engine/layouts/board';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import { getBoardCardDisplay, getShowDescription, getShowIcon } from '../../engine/layouts/viewFormats';
import { getFilesProperties } from '../../engine/values/propertyLists';
import { viewTitleProperty } from '../cards/rowText';

export function readBoardSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  const group = schema.find(({ property_id }) => property_id === format.group_by_property);
  const files = getFilesProperties(schema);
  // Falls back to the first files property when none is chosen or the chosen one is gone.
  const cover = files.find(({ property_id }) => property_id === format.card_cover_property) ?? files[0];
  // Any other display drops the preview and all badges, which also gives the lower card height.
  const isFull = getBoardCardDisplay(format) === 'full';
  return {
    title: viewTitleProperty(schema),
    group: isBoardGroupProperty(group) ? group : null,
    cover: format.show_card_cover === true ? cover : undefined,
    showIcon: getShowIcon(format),
    showPreview: isFull && getShowDescription(format),
    badges: isFull
      ? getCardProperties('board', schema, format).filter(({ property_type }) => property_type !== 'title')
      : [],
  };
}

export type BoardSettings = ReturnType<typeof readBoardSettings>;
