import type {
  DatabaseRow,
  GroupCriterion,
  GroupEntry,
  GroupedRow,
  GroupedRowEntry,
  GroupHeaderEntry,
  GroupInfo,
  PropertyType,
  PropertyValue,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { copyValue, isRecord, lookupTable } from '../../../shared/objects';
import { dayKeyOf, wallMidnight } from '../dates/calendar';
import { compileDateReader, normalizeDateConfig, zoneOfConfig } from '../dates/dates';
import { kindOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import { compileOptionLookup, isChecked, isEmptyValue, normalizePlaceValue } from '../values/values';
import { compileGroupText } from '../values/valueText';
import { comparePropertyValues, compileOrderedAccessor, compileSortKey, isDescending, orderByKeys } from './sort';

export const EMPTY_GROUP_LABELS = lookupTable({
  select: 'No Value',
  status: 'No Status',
  multi_select: 'No Tags',
  people: 'Unassigned',
  checkbox: 'Unchecked',
});

function emptyLabel(type: PropertyType): string {
  return EMPTY_GROUP_LABELS[type] ?? 'Empty';
}

/** Puts tags and people into one order, so that rows with the same ones are one group. */
function compileValueOrder(property: SchemaProperty, context: TimeContext): (value: PropertyValue) => PropertyValue {
  if (!['options', 'people'].includes(kindOf(property.property_type))) return (value) => value;
  const placeOf = compileSortKey({ ...property, property_type: 'select' }, context);
  return (value) => {
    if (!Array.isArray(value) || value.length < 2) return value;
    return [...value].sort((a, b) => comparePropertyValues(placeOf(a), placeOf(b)));
  };
}

/** What the values of one group have in common: a text, the wall time of a day, or null for the empty ones. */
type GroupKey = string | number | null;
type KeyReader = (value: PropertyValue) => GroupKey;

function compileGroupKey(
  property: SchemaProperty,
  putInOrder: (value: PropertyValue) => PropertyValue,
  context: TimeContext,
): KeyReader {
  const readKey = keyReader(property, context);
  const read = (value: PropertyValue): GroupKey => {
    const key = isEmptyValue(value) ? null : readKey(value);
    return key === '' ? null : key;
  };
  // Few lists differ, and ordering the one of each row would take most of the time.
  const orderedKeys = new Map<GroupKey, GroupKey>();
  return (value) => {
    const key = read(value);
    if (!Array.isArray(value) || value.length < 2) return key;
    const known = orderedKeys.get(key);
    if (known !== undefined) return known;
    const ordered = read(putInOrder(value));
    orderedKeys.set(key, ordered);
    return ordered;
  };
}

function keyText(property: SchemaProperty, key: GroupKey): string {
  return typeof key === 'number' ? dayKeyOf(key) : (key ?? emptyLabel(property.property_type));
}

function keyReader(property: SchemaProperty, context: TimeContext): KeyReader {
  switch (kindOf(property.property_type)) {
    case 'date':
    case 'time': {
      const instantOf = compileDateReader(property, context);
      const zone = zoneOfConfig(normalizeDateConfig(property.property_config), context);
      return (value) => {
        const instant = instantOf(value);
        return Number.isNaN(instant) ? null : wallMidnight(instant, zone);
      };
    }
    case 'checkbox':
      return (value) => (isChecked(value) ? 'checked' : 'unchecked');
    case 'option':
      return optionKeyReader(property);
    case 'options': {
      const keyOf = optionKeyReader(property);
      return (value) => (Array.isArray(value) ? value.map(keyOf).join('|') : keyOf(value));
    }
    case 'people':
      return (value) =>
        listOf(value)
          .map((person) => firstOf(person, 'id', 'email', 'name'))
          .join('|');
    case 'number':
      return extractTextFromRichText;
    case 'text':
    case 'url':
    case 'contact':
    case 'id':
    case 'place':
    case 'author':
    case 'files':
    case 'button':
    case 'result':
    case 'links':
      // Values without an identity of their own belong together when they read alike.
      return compileGroupText(property, context);
  }
}

/** Older values name an option without its id; they belong to the same group. */
function optionKeyReader(property: SchemaProperty): (value: unknown) => string {
  const find = compileOptionLookup(property);
  return (value) => {
    if (isRecord(value) && value.id) return String(value.id);
    const option = find(isRecord(value) ? value.name || value.value : value) ?? value;
    return firstOf(option, 'id', 'name', 'value');
  };
}

const listOf = (value: PropertyValue): unknown[] => (Array.isArray(value) ? value : [value]);

function firstOf(value: unknown, ...keys: string[]): string {
  if (!isRecord(value)) return extractTextFromRichText(value);
  for (const key of keys) if (value[key]) return extractTextFromRichText(value[key]);
  return extractTextFromRichText(value);
}

function compileGroupLabel(property: SchemaProperty, context: TimeContext): (value: PropertyValue) => string {
  const read = compileGroupText(property, context);
  return (value) => (isEmptyValue(value) ? '' : read(value)) || emptyLabel(property.property_type);
}

/** What a row must store to belong to the group of a typed value. */
export function getGroupCriterionValue(type: PropertyType, value: PropertyValue): PropertyValue {
  const isEmpty = isEmptyValue(value);
  switch (kindOf(type)) {
    case 'option':
      return isEmpty ? null : optionToStore(value, 'id', 'value', 'name');
    case 'options':
      return Array.isArray(value) ? value.map((option) => optionToStore(option, 'id', 'value', 'name')) : [];
    case 'people':
      return isEmpty ? [] : copyValue(value);
    case 'checkbox':
      return isChecked(value);
    case 'date':
      // The reminders, the repeat and the end are those of one row, not of its group.
      return isEmpty ? '' : isRecord(value) ? { start: value.start } : value;
    case 'place':
      return isEmpty ? '' : normalizePlaceValue(value);
    default:
      return isEmpty ? '' : copyValue(value);
  }
}

function optionToStore(value: unknown, ...keys: string[]): unknown {
  if (!isRecord(value)) return value;
  for (const key of keys) if (value[key]) return value[key];
  return copyValue(value);
}

/** One group while rows are being sorted into it: it holds rows, or the groups of the next level. */
interface RowGroup {
  info: GroupInfo;
  rows: DatabaseRow[];
  groups?: GroupMap;
}

/** The groups of one level by key. */
type GroupMap = Map<GroupKey, RowGroup>;

/** How the groups of one level are made and ordered. */
interface GroupLevel {
  property: SchemaProperty;
  read: (row: DatabaseRow) => PropertyValue;
  putInOrder: (value: PropertyValue) => PropertyValue;
  getRowGroupKey: KeyReader;
  getGroupLabel: (value: PropertyValue) => string;
  getSortKey: ReturnType<typeof compileSortKey>;
  descending: boolean;
}

/** Headers and rows of all groups as one list; the rows unchanged when nothing groups them. */
export function groupRows(
  rows: DatabaseRow[],
  groups: readonly GroupEntry[] | null | undefined,
  schema: readonly SchemaProperty[],
  context: TimeContext,
): GroupedRowEntry[] {
  const levels = (groups ?? []).flatMap((entry): GroupLevel[] => {
    const property = schema.find((one) => one.property_id === entry.property_id);
    if (!property) return [];
    const putInOrder = compileValueOrder(property, context);
    return [
      {
        property,
        read: compileOrderedAccessor(property),
        putInOrder,
        getRowGroupKey: compileGroupKey(property, putInOrder, context),
        getGroupLabel: compileGroupLabel(property, context),
        getSortKey: compileSortKey(property, context),
        descending: isDescending(entry.direction),
      },
    ];
  });
  if (levels.length === 0) return rows;

  const top: GroupMap = new Map();
  for (const row of rows) {
    let group: RowGroup | undefined;
    for (const { property, read, putInOrder, getRowGroupKey, getGroupLabel } of levels) {
      const parent: RowGroup | undefined = group;
      if (parent) parent.groups ??= new Map();
      const siblings: GroupMap = parent?.groups ?? top;
      const value = read(row);
      const key = getRowGroupKey(value);
      group = siblings.get(key);
      if (!group) {
        const first = putInOrder(value);
        group = { info: openGroup(property, key, first, getGroupLabel(first), parent?.info), rows: [] };
        siblings.set(key, group);
      }
    }
    group?.rows.push(row);
  }
  return flattenGroups(top, levels);
}

function openGroup(
  property: SchemaProperty,
  key: GroupKey,
  value: PropertyValue,
  label: string,
  parent: GroupInfo | undefined,
): GroupInfo {
  const criterion: GroupCriterion = {
    propertyId: property.property_id,
    propertyType: property.property_type,
    value: getGroupCriterionValue(property.property_type, value),
  };
  return {
    property,
    value: label,
    key: keyText(property, key),
    sortValue: value,
    isEmpty: key === null,
    level: parent ? parent.level + 1 : 0,
    path: parent ? [...parent.path, label] : [label],
    criteria: parent ? [...parent.criteria, criterion] : [criterion],
  };
}

/** Groups in the order of their values, the empty one last: each header, then its rows or the groups inside it. */
function flattenGroups(groups: GroupMap, levels: readonly GroupLevel[]): GroupedRowEntry[] {
  const result: GroupedRowEntry[] = [];
  addGroups(groups, levels);
  return result;

  function addGroups(siblings: GroupMap, [level, ...deeper]: readonly GroupLevel[]): number {
    if (!level) return 0;
    const { getSortKey, descending } = level;
    const unordered = [...siblings.values()];
    const keys = unordered.map(({ info }) => (info.isEmpty ? null : getSortKey(info.sortValue)));

    let total = 0;
    for (const place of orderByKeys([{ keys, descending }])) {
      const group = unordered[place];
      if (!group) continue;
      const { info, rows } = group;
      const header: GroupHeaderEntry = { isGroupHeader: true, groupInfo: info, level: info.level, rowCount: 0 };
      result.push(header);
      const meta = { path: info.path, level: info.level, isEmptyGroup: info.isEmpty };
      for (const row of rows) result.push(withGroupMeta(row, meta));
      header.rowCount = rows.length + (group.groups ? addGroups(group.groups, deeper) : 0);
      total += header.rowCount;
    }
    return total;
  }
}

type GroupMeta = NonNullable<GroupedRow['_groupMeta']>;

/** Caches each row's grouped copy, so that an unchanged row keeps its identity and does not re-render. */
const placedRows = new WeakMap<DatabaseRow, GroupedRow>();

function withGroupMeta(row: DatabaseRow, meta: GroupMeta): GroupedRow {
  const placed = placedRows.get(row);
  if (placed?._groupMeta && isSamePosition(placed._groupMeta, meta)) return placed;
  // Four times faster than spreading with an extra key.
  const copy: GroupedRow = Object.assign({ _groupMeta: meta }, row);
  copy._groupMeta = meta;
  placedRows.set(row, copy);
  return copy;
}

function isSamePosition(a: GroupMeta, b: GroupMeta): boolean {
  return (
    a.level === b.level &&
    a.isEmptyGroup === b.isEmptyGroup &&
    a.path.length === b.path.length &&
    a.path.every((label, index) => label === b.path[index])
  );
}

/** What a view shows: its rows, in groups when it has any. */
export function applyGrouping(
  rows: DatabaseRow[],
  schema: readonly SchemaProperty[],
  groups: readonly GroupEntry[] | null | undefined,
  context: TimeContext,
): GroupedRowEntry[] {
  return groups && groups.length > 0 ? groupRows(rows, groups, schema, context) : rows;
}
