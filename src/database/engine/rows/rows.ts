import type {
  DatabaseRow,
  FilterNode,
  FilterRule,
  GroupCriterion,
  GroupInfo,
  PropertyType,
  PropertyValue,
  RowProperties,
  SchemaProperty,
  UniqueIdConfig,
  UniqueIdValue,
} from '../../../shared/databaseTypes';
import { copyValue, isRecord } from '../../../shared/objects';
import { isCompleteFilterRule, normalizeFilterTree } from '../query/filter';
import { getGroupCriterionValue } from '../query/group';
import { isChoice, kindOf, measureOf, PROPERTY_TYPE_CONFIGS, SYSTEM_TYPES } from '../values/propertyTypes';
import { toRichText } from '../values/text';
import {
  compileRawAccessor,
  findOption,
  getPropertyOptions,
  getUniqueIdNumber,
  isChecked,
  normalizePlaceValue,
  toNumberValue,
  toPositiveInteger,
} from '../values/values';

/** Removes client-side state, which is never stored. */
export function stripUiState(properties: RowProperties | null | undefined): RowProperties {
  const { _uiState, ...stored } = properties ?? {};
  return stored;
}

export function getDefaultUniqueIdConfig(): UniqueIdConfig {
  return { prefix: '', start_number: 1, next_number: 1 };
}

export function normalizeUniqueIdConfig(config: unknown): UniqueIdConfig {
  const stored = isRecord(config) ? config : {};
  const start = toPositiveInteger(stored.start_number) ?? 1;
  return {
    prefix: typeof stored.prefix === 'string' ? stored.prefix.trim() : '',
    start_number: start,
    next_number: Math.max(start, toPositiveInteger(stored.next_number) ?? start),
  };
}

export function buildUniqueIdValue({ config, number }: { config?: unknown; number?: unknown } = {}): UniqueIdValue {
  const { prefix, next_number } = normalizeUniqueIdConfig(config);
  const own = toPositiveInteger(number) ?? next_number;
  return { type: 'unique_id', prefix, number: own, display: `${prefix}${own}` };
}

/** One more than the highest number among the rows, and never below what the property's settings say. */
export function getNextUniqueIdNumber(rows: readonly DatabaseRow[], property: SchemaProperty): number {
  const read = compileRawAccessor(property);
  const { next_number } = normalizeUniqueIdConfig(property.property_config);
  return rows.reduce((next, row) => Math.max(next, (getUniqueIdNumber(read(row)) ?? 0) + 1), next_number);
}

function uniqueIdProperties(schema: readonly SchemaProperty[]): SchemaProperty[] {
  return schema.filter((property) => property.property_type === 'unique_id' && property.property_id !== '');
}

/** Returns each row's properties the unique ids they lack. */
export type UniqueIdNumbering = (properties: RowProperties) => RowProperties;

/** Looks through the rows once and counts on from there: keep it while making many rows. */
export function createUniqueIdNumbering(
  schema: readonly SchemaProperty[],
  rows: readonly DatabaseRow[],
): UniqueIdNumbering {
  const counters = uniqueIdProperties(schema).map((property) => ({
    property,
    next: getNextUniqueIdNumber(rows, property),
  }));
  return (properties) => {
    let numbered = properties;
    for (const counter of counters) {
      const { property_id, property_config } = counter.property;
      if (Object.hasOwn(numbered, property_id) && numbered[property_id]) continue;
      const value = buildUniqueIdValue({ config: property_config, number: counter.next });
      numbered = { ...numbered, [property_id]: value };
      counter.next += 1;
    }
    return numbered;
  };
}

function withoutUniqueIds(properties: RowProperties, schema: readonly SchemaProperty[]): RowProperties {
  const ids = new Set(uniqueIdProperties(schema).map((property) => property.property_id));
  return Object.fromEntries(Object.entries(properties).filter(([key]) => !ids.has(key)));
}

interface NewRowFacts {
  databaseId: string;
  rowId: string;
  userId: string | null;
  now: string;
}

/** What is stored of every new row beside its values. */
export function newRowRecord({ databaseId, rowId, userId, now }: NewRowFacts) {
  return {
    id: rowId,
    type: 'database_row',
    database_id: databaseId,
    parent_id: databaseId,
    created_by: userId,
    last_edited_by: userId,
    created_at: now,
    updated_at: now,
    archived: false,
    in_trash: false,
  };
}

/** A copy of a row under its own id, still without unique ids. The source must hold its page's body, or the copy has none. */
export function buildDuplicateRow({
  sourceRow,
  databaseId,
  rowId,
  userId = null,
  now = new Date().toISOString(),
  schema = [],
}: {
  sourceRow: DatabaseRow;
  databaseId: string;
  rowId: string;
  userId?: string | null;
  now?: string;
  schema?: readonly SchemaProperty[];
}): DatabaseRow {
  const { content } = sourceRow;
  return {
    ...newRowRecord({ databaseId, rowId, userId, now }),
    properties: withoutUniqueIds(stripUiState(sourceRow.properties), schema),
    content: Array.isArray(content) ? [...content] : (content ?? []),
  };
}

/** The id under which an option is stored, from any form in which it may be named. */
export function resolveOptionId(property: SchemaProperty, value: unknown): unknown {
  const key = isRecord(value) ? value.id || value.value || value.name || value : value;
  const option = findOption(getPropertyOptions(property), key);
  return option ? option.id || option.value || option.name : key;
}

export interface DefaultValue {
  propertyId: string;
  value: PropertyValue;
}

/** The value that makes a new row meet a rule; null when the rule leaves it open. */
export function filterToDefaultValue(
  rule: FilterRule | null | undefined,
  property: SchemaProperty | null | undefined,
): DefaultValue | null {
  if (!rule?.property || !property || rule.value === null || rule.value === undefined || rule.value === '') return null;
  const value = defaultValue(property, rule.condition || 'equals', rule.value);
  return value === undefined ? null : { propertyId: property.property_id, value };
}

function defaultValue(property: SchemaProperty, condition: FilterRule['condition'], value: unknown): PropertyValue {
  const kind = kindOf(property.property_type);
  if (kind === 'options' || kind === 'people') {
    const elements = (Array.isArray(value) ? value : [value]).filter(Boolean);
    const isSettled =
      condition === 'equals' || condition === 'contains_all' || (condition === 'contains_any' && elements.length === 1);
    if (!isSettled) return undefined;
    return elements.map((element) => (kind === 'people' ? copyValue(element) : resolveOptionId(property, element)));
  }
  if (condition !== 'equals') return undefined;
  if (measureOf(property.property_type) === 'number') return toNumberValue(value) ?? undefined;
  switch (kind) {
    case 'text':
      return property.property_type === 'title' ? toRichText(String(value)) : String(value);
    case 'url':
    case 'contact':
      return String(value);
    case 'place':
      return normalizePlaceValue(value);
    case 'option':
      return resolveOptionId(property, value);
    case 'checkbox':
      return isChecked(value);
    case 'date':
      return isRecord(value) ? copyValue(value) : { start: String(value) };
    case 'links':
      return String(value).trim();
    default:
      return undefined;
  }
}

/** A filter may still name an option that was deleted. */
function namesDeletedOption(property: SchemaProperty | undefined, value: PropertyValue): boolean {
  if (!property || !isChoice(property.property_type)) return false;
  return [value].flat().some((id) => !findOption(getPropertyOptions(property), id));
}

/**
 * The values with which a new row passes a filter; of a relation, the name of the row to link. A property is left open where
 * rules contradict each other, or ask for an option that is gone.
 */
export function getDefaultsFromFilter(filter: unknown, schema: readonly SchemaProperty[]): RowProperties {
  const found = new Map<string, { value: PropertyValue; text: string; contradicted: boolean }>();
  const visit = (node: FilterNode): void => {
    if ('filters' in node) {
      if (node.operator !== 'or') node.filters.forEach(visit);
      return;
    }
    if (!isCompleteFilterRule(node)) return;
    const property = schema.find((candidate) => candidate.property_id === node.property);
    const result = filterToDefaultValue(node, property);
    if (!result) return;
    const text = JSON.stringify(result.value);
    const earlier = found.get(result.propertyId);
    if (!earlier) {
      const contradicted = namesDeletedOption(property, result.value);
      found.set(result.propertyId, { value: result.value, text, contradicted });
    } else if (earlier.text !== text) earlier.contradicted = true;
  };
  visit(normalizeFilterTree(filter));
  const settled = [...found].filter(([, entry]) => !entry.contradicted);
  return Object.fromEntries(settled.map(([id, entry]) => [id, entry.value]));
}

function groupCriteria(group: GroupInfo | null | undefined): GroupCriterion[] {
  if (group?.criteria?.length) return group.criteria;
  const property = group?.property;
  return property?.property_id
    ? [{ propertyId: property.property_id, propertyType: property.property_type, value: group?.sortValue }]
    : [];
}

const isSettable = ({ propertyType }: GroupCriterion) => !PROPERTY_TYPE_CONFIGS[propertyType]?.isComputed;

/** Whether a new row can be put into a group: nobody can choose what the system computes. */
export const takesNewRows = (group: GroupInfo): boolean => groupCriteria(group).every(isSettable);

/** The rows to which a new row is linked when it lands in a group, as its relations show them. */
export function getGroupLinks(group: GroupInfo): DatabaseRow['computed'] {
  const links = groupCriteria(group)
    .filter(({ propertyType, value }) => propertyType === 'relation' && Array.isArray(value))
    .map(({ propertyId, value }) => [propertyId, { value }]);
  return links.length > 0 ? Object.fromEntries(links) : undefined;
}

/** The values with which a new row lands in a group; what the system computes is left out. */
export function getGroupRowDefaults(group: GroupInfo | null | undefined): RowProperties {
  return Object.fromEntries(
    groupCriteria(group)
      .filter((criterion) => criterion.propertyId && criterion.propertyType !== 'relation' && isSettable(criterion))
      .map(({ propertyId, propertyType, value }) => [propertyId, getGroupCriterionValue(propertyType, value)]),
  );
}

/** Every database has these, whether its schema lists them or not: the row's own times and authors. */
export const SYSTEM_PROPERTIES = Object.freeze(
  SYSTEM_TYPES.map((type) => {
    const property_name = PROPERTY_TYPE_CONFIGS[type].name;
    return Object.freeze({ property_id: type, property_name, property_type: type, property_config: {} });
  }),
);

export const SYSTEM_PROPERTY_TYPES: ReadonlySet<PropertyType> = new Set(SYSTEM_TYPES);

export function isSystemProperty(property: SchemaProperty | null | undefined): boolean {
  if (!property) return false;
  const { property_id, property_type } = property;
  return SYSTEM_PROPERTY_TYPES.has(property_id) || SYSTEM_PROPERTY_TYPES.has(property_type);
}

export function buildMissingSystemProperties(databaseId: string, schema: readonly SchemaProperty[]): SchemaProperty[] {
  const held = new Set(schema.flatMap((property) => [property.property_id, property.property_type]));
  const highest = schema.reduce((position: number, input, index) => Math.max(position, positionOf(input, index)), -1);
  return SYSTEM_PROPERTIES.filter((property) => !held.has(property.property_id)).map((property, index) => ({
    ...property,
    database_id: databaseId,
    property_config: {},
    property_position: highest + 1 + index,
    name: property.property_name,
    type: property.property_type,
    config: {},
    position: highest + 1 + index,
    is_system: true,
  }));
}

function positionOf({ property_position, position }: SchemaProperty, index: number): number {
  if (typeof property_position === 'number') return property_position;
  return typeof position === 'number' ? position : index;
}

/** The schema with its system properties marked and the missing ones at its end. */
export function withSystemProperties(databaseId: string, schema: readonly SchemaProperty[]): SchemaProperty[] {
  const marked = schema.map((property) =>
    !property.is_system && isSystemProperty(property) ? { ...property, is_system: true } : property,
  );
  return [...marked, ...buildMissingSystemProperties(databaseId, schema)];
}

/** A new row starts at the first option of each status. */
export function getFirstStatuses(schema: readonly SchemaProperty[]): RowProperties {
  const statuses = schema.flatMap((property) => {
    const [first] = property.property_type === 'status' ? getPropertyOptions(property) : [];
    return first ? [[property.property_id, first.id ?? first.name]] : [];
  });
  return Object.fromEntries(statuses);
}
