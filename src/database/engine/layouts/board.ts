/*
 * Splits rows into the columns of a board and tells which columns count as completed or take
 * cards. For a property with options, buildBoardColumns makes a column for each option, files each
 * row under the key that getBoardGroupKey reads from its value, and only then drops columns by the
 * view's settings, because some of these depend on whether a column has rows. A column id doubles
 * as the value to store for a dropped card, except the reserved id, which stands for null.
 */
import type { DatabaseRow, PropertyValue, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { namesOfOption, normalizeSelectOptions } from '../values/options';
import { kindOf } from '../values/propertyTypes';
import { compileAccessor, getPropertyOptions } from '../values/values';
import { getBoardShowCompletedGroups, getBoardShowEmptyGroups, getHiddenBoardColumns } from './viewFormats';

/** The column of the rows without a value. */
export const BOARD_NO_VALUE_COLUMN_ID = '__board_no_value__';

export interface BoardColumnInfo<Row extends DatabaseRow = DatabaseRow> {
  id: string;
  name: string;
  color: string | null;
  rows: Row[];
  isNoValueColumn: boolean;
}

/**
 * A record gives its id, or else its name or value: { id: '', name: 'Done' } has the key Done. A
 * key that is empty, 0 or false leads to the column without a value.
 */
export function getBoardGroupKey(value: PropertyValue): string {
  const key = isRecord(value) ? value.id || value.name || value.value : value;
  return key ? String(key) : BOARD_NO_VALUE_COLUMN_ID;
}

/** What a row stores that is dropped into the column. */
export function boardColumnIdToValue(columnId: string): string | null {
  return columnId === BOARD_NO_VALUE_COLUMN_ID ? null : columnId;
}

/** Columns that take no cards: only the system puts rows there. */
export const BLOCKED_DROP_GROUP_KEYS: readonly string[] = ['running'];

/**
 * Case and outer spaces do not matter, so ' Running ' is refused as well.
 */
export const acceptsCards = (columnId: string): boolean =>
  !BLOCKED_DROP_GROUP_KEYS.includes(columnId.trim().toLowerCase());

const COMPLETED = ['done', 'complete', 'closed', 'resolved'];

/**
 * Only a status property has completed groups. The words are looked for inside the id and the
 * names in lower case, so Completed counts through complete.
 */
export function isCompletedBoardGroup(
  column: { id?: unknown; name?: unknown },
  property: SchemaProperty | null | undefined,
): boolean {
  if (property?.property_type !== 'status') return false;
  const names = namesOfOption(column.id, normalizeSelectOptions(property.property_config.options));
  return [column.id, column.name, ...names].some((text) => {
    const word = String(text ?? '').toLowerCase();
    return COMPLETED.some((part) => word.includes(part));
  });
}

export function isBoardGroupProperty(property: SchemaProperty | null | undefined): property is SchemaProperty {
  return property ? kindOf(property.property_type) === 'option' : false;
}

/** The columns of a board with their rows: one for each option, then the one of the rows without a value. */
export function buildBoardColumns<Row extends DatabaseRow>(
  rows: readonly Row[],
  groupProperty: SchemaProperty | null | undefined,
  format: ViewFormat | null | undefined,
): BoardColumnInfo<Row>[] {
  const hidden = getHiddenBoardColumns(format);
  const isVisible = (column: BoardColumnInfo<Row>) => !hidden.includes(column.id);
  // Without options to group by, the rows stay together in one column, which the view can still
  // hide by the id default.
  if (!isBoardGroupProperty(groupProperty)) {
    return [{ id: 'default', name: 'To Do', color: null, rows: [...rows], isNoValueColumn: false }].filter(isVisible);
  }

  const columns = getPropertyOptions(groupProperty).map(
    (option): BoardColumnInfo<Row> => ({
      id: String(option.id || option.name),
      name: String(option.name ?? ''),
      color: option.color ? String(option.color) : null,
      rows: [],
      isNoValueColumn: false,
    }),
  );
  const noValue: BoardColumnInfo<Row> = {
    id: BOARD_NO_VALUE_COLUMN_ID,
    name: `No ${groupProperty.property_name}`,
    color: null,
    rows: [],
    isNoValueColumn: true,
  };
  // The order settles clashes: the reserved key comes first, then ids, then names, and the first
  // to claim a key keeps it. Names are needed for values that carry no id, such as { name: 'Done'
  // }.
  const byKey = new Map([[BOARD_NO_VALUE_COLUMN_ID, noValue]]);
  for (const column of columns) if (!byKey.has(column.id)) byKey.set(column.id, column);
  for (const column of columns) if (!byKey.has(column.name)) byKey.set(column.name, column);
  const read = compileAccessor(groupProperty);
  // A row whose option was deleted must not vanish from the board.
  for (const row of rows) (byKey.get(getBoardGroupKey(read(row))) ?? noValue).rows.push(row);

  const showCompleted = getBoardShowCompletedGroups(format);
  const showEmpty = getBoardShowEmptyGroups(format);
  // A completed column that is left out takes its rows with it; they do not move to another
  // column.
  const shown = columns.filter(
    (column) =>
      (showCompleted || !isCompletedBoardGroup(column, groupProperty)) && (showEmpty || column.rows.length > 0),
  );
  if (showEmpty || noValue.rows.length > 0) shown.push(noValue);
  return shown.filter(isVisible);
}

/** How many columns a board makes room for across its width. */
export function getBoardColumnFitCount(columnCount: number): number {
  // Only whether there are columns matters: 1 and 20 both give 6, while 0 gives 1.
  return columnCount > 0 ? 6 : 1;
}
