import { useRef, useSyncExternalStore } from 'react';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import type { ColorRuleStyle } from '../../engine/layouts/colorRules';
import { buildCellCommentBlockId } from '../../engine/rows/cellState';
import { type DatabaseSession, useDatabaseSession } from '../../session/session';
import { isCell } from '../../session/stores/editStore';
import type { CellEdit } from '../../session/stores/rowStore';
import { titlePropertyOf } from '../../session/stores/schemaStore';
import { cellValue } from './cellValue';
import { colorRuleStyle } from './colorRuleStyle';

/** All that decides how a cell looks. */
export interface CellView {
  property: SchemaProperty | undefined;
  value: unknown;
  /** Its labels and tooltips say which row it belongs to. */
  title: unknown;
  mark: CellEdit | undefined;
  isEditing: boolean;
  isHovered: boolean;
  commentCount: number;
  color: ColorRuleStyle;
}

function readCell(session: DatabaseSession, rowId: string, propertyId: string): CellView {
  const { rows, edits } = session.rows.getState();
  const { byId, properties } = session.schema.getState();
  const { cell, isPassing } = session.edit.getState();
  const { counts } = session.comments.getState();
  const property = byId.get(propertyId);
  const row = rows.get(rowId);
  const commentId = () => buildCellCommentBlockId({ databaseId: session.databaseId, rowId, propertyId });
  return {
    property,
    value: cellValue(row, property),
    title: cellValue(row, titlePropertyOf(properties)),
    mark: edits.get(rowId)?.[propertyId],
    // A value that keys have led to is at rest. A name is a field there, for the keys of an input method.
    isEditing: isCell(cell, rowId, propertyId) && !(isPassing && property?.property_type !== 'title'),
    isHovered: isCell(session.selection.getState().hoveredCell, rowId, propertyId),
    commentCount: counts ? (counts[commentId()] ?? 0) : 0,
    color: colorRuleStyle(session, rowId, property),
  };
}

const isSameView = (one: CellView, other: CellView) =>
  one.value === other.value &&
  one.mark === other.mark &&
  one.isEditing === other.isEditing &&
  one.isHovered === other.isHovered &&
  one.property === other.property &&
  one.title === other.title &&
  one.commentCount === other.commentCount &&
  one.color === other.color;

/** Re-renders a cell when its state changes. One subscription covers all stores: a table has hundreds of cells. */
export function useCellView(rowId: string, propertyId: string): CellView {
  const session = useDatabaseSession();
  const seen = useRef<CellView | null>(null);
  return useSyncExternalStore(session.subscribe, () => {
    const next = readCell(session, rowId, propertyId);
    if (!seen.current || !isSameView(seen.current, next)) seen.current = next;
    return seen.current;
  });
}
