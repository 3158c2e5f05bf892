import { validatePropertyConfig } from '../../../data/databases/propertyConfigs';
import { deviceTimeZone } from '../../../platform/deviceZone';
import type {
  DatabaseRow,
  JsonRecord,
  PropertyType,
  PropertyValue,
  SchemaProperty,
  SelectOption,
} from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord, lookupTable } from '../../../shared/objects';
import { normalizeDateConfig } from '../../engine/dates/dates';
import { findDayOrder, withFullYears } from '../../engine/dates/writtenDates';
import { propertyFinder } from '../../engine/formula/evaluate';
import { findFormulaFault } from '../../engine/formula/faults';
import { quoteName, reachingName } from '../../engine/formula/rename';
import { ROLLUP_FUNCTIONS } from '../../engine/rollup/catalog';
import { normalizeButtonConfig } from '../../engine/rows/buttons';
import { getDefaultPropertyConfig } from '../../engine/rows/firstSettings';
import { normalizeUniqueIdConfig } from '../../engine/rows/rows';
import { assumedOrder } from '../../engine/transfer/csvDates';
import { withImportedOptions } from '../../engine/transfer/importedOptions';
import { normalizeNumberConfig } from '../../engine/values/format';
import { decimalSignOf, findDecimalSign } from '../../engine/values/numberText';
import { isOptionId, normalizeSelectOptions, validateSelectOptions } from '../../engine/values/options';
import { parseFormBoolean } from '../../engine/values/plainValues';
import { settingsByType } from '../../engine/values/propertyChanges';
import { kindOf, PROPERTY_TYPE_CONFIGS, type TypeWithSettings, typesHolding } from '../../engine/values/propertyTypes';
import { normalizeRelationConfig } from '../../engine/values/relations';
import { extractTextFromRichText } from '../../engine/values/text';
import {
  compileAccessor,
  compileRawAccessor,
  compileStoredAccessor,
  isComputedProperty,
  isEmptyValue,
  normalizePlaceConfig,
} from '../../engine/values/values';

/** A property as the dialog edits it. */
export interface EditedDraft {
  name: string;
  type: PropertyType;
  config: JsonRecord;
}

export const SELECT_OPTION_TYPES: readonly PropertyType[] = typesHolding('option', 'options');

const withOptions = (config: JsonRecord) => ({ ...config, options: normalizeSelectOptions(config.options) });

const NORMALIZERS = lookupTable<TypeWithSettings, (config: JsonRecord) => object>({
  number: normalizeNumberConfig,
  button: normalizeButtonConfig,
  unique_id: normalizeUniqueIdConfig,
  place: normalizePlaceConfig,
  select: withOptions,
  multi_select: withOptions,
  status: withOptions,
  date: normalizeDateConfig,
  created_time: withOptions,
  last_edited_time: withOptions,
  formula: withOptions,
  relation: normalizeRelationConfig,
  rollup: withOptions,
});

export const normalizePropertyConfig = (type: PropertyType, config: JsonRecord = {}): JsonRecord => ({
  ...(NORMALIZERS[type]?.(config) ?? config),
});

/** The options that the values of a property may name, also while its type has none. */
export const knownOptionsOf = ({ property_config: { options, kept_options } }: SchemaProperty) =>
  normalizeSelectOptions(options ?? kept_options);

/** The settings that a property had as a type, also while it is something else. */
export const settingsAs = (type: PropertyType, { property_type, property_config }: SchemaProperty): JsonRecord =>
  asRecord(settingsByType({ type: property_type, config: property_config })[type]);

/** The settings with which a property goes on as another type: its own of before, where it has been one. */
export function getConfigForNewType(type: PropertyType, property: SchemaProperty | undefined): JsonRecord {
  const config = getDefaultPropertyConfig(type);
  if (!property) return config;
  // The rows still hold the ids of its options.
  const options = SELECT_OPTION_TYPES.includes(type) ? knownOptionsOf(property) : [];
  const known = { ...settingsAs(type, property), ...(options.length > 0 && { options }) };
  return normalizePropertyConfig(type, { ...config, ...known });
}

export function normalizePropertyForSave(draft: EditedDraft): EditedDraft {
  const { options, ...config } = draft.config;
  const hasOptions = SELECT_OPTION_TYPES.includes(draft.type);
  return { ...draft, config: { ...config, ...(hasOptions && { options: normalizeSelectOptions(options) }) } };
}

export const becomesChoice = (type: PropertyType, storedType: PropertyType): boolean =>
  SELECT_OPTION_TYPES.includes(type) && !SELECT_OPTION_TYPES.includes(storedType);

/**
 * The options of a property that becomes a choice, with the texts that its rows hold: filters and boards offer only a
 * property's options. The rows keep naming them by those texts, also after an option is renamed. Where the property has
 * had options before, `holdsIds`, a row may also hold the id of one that is gone.
 */
export function withOptionsOfRows(
  property: SchemaProperty,
  values: Iterable<PropertyValue>,
  holdsIds = true,
): SelectOption[] {
  const known = normalizeSelectOptions(property.property_config.options);
  const texts = [...values].flat().flatMap((value) => {
    if (isRecord(value)) return value.id ? [] : (value.name ?? []);
    return typeof value === 'string' && !(holdsIds && isOptionId(value)) ? value : [];
  });
  const options = withImportedOptions(property, [{ [property.property_id]: texts }]) ?? known;
  return options.map((option, index) => (index < known.length ? option : { ...option, value: option.name }));
}

/** A column as it is read once it has become another type. */
export const asOtherType = (
  stored: SchemaProperty,
  property_type: PropertyType,
  config = stored.property_config,
): SchemaProperty => ({
  ...stored,
  property_type,
  property_config: {
    kept_options: knownOptionsOf(stored),
    ...config,
    kept_settings: settingsByType({ type: stored.property_type, config: stored.property_config }),
    had_other_type: true,
  },
});

/** In whose time zone the dates of a column were seen when it became something else: they go on saying the same there. */
export function findDatesSeen({ property_type, property_config }: SchemaProperty): JsonRecord {
  const { earlier_dates, had_other_type } = property_config;
  if (property_type !== 'date') return earlier_dates ? { earlier_dates } : {};
  const are_all = isRecord(earlier_dates) ? earlier_dates.are_all : !had_other_type;
  return { earlier_dates: { zone: deviceTimeZone(), are_all } };
}

/**
 * How a column writes its dates or numbers when it becomes one of them: "03/04/2026" and "1.250" mean what most of its
 * other texts show, the day or the month and thousands or decimals. Where those don't decide it, they mean what they did
 * when the column was of that type before.
 */
export function findWriting(
  stored: SchemaProperty,
  { type, config }: Pick<EditedDraft, 'type' | 'config'>,
  rows: readonly DatabaseRow[],
): JsonRecord {
  if (type !== 'date' && type !== 'number') return {};
  const isDate = type === 'date';
  const [setting, meaning] = isDate ? ['is_day_first', 'day first'] : ['has_decimal_comma', 'comma'];
  const find = (text: string) => (isDate ? findDayOrder([withFullYears(text)]) : findDecimalSign([text]));
  const readStored = compileStoredAccessor(stored);
  const readText = compileRawAccessor(asOtherType(stored, 'text'));
  // Numbers that were stored as such always get a point, and show nothing of the texts beside them.
  const written = rows.filter((row) => typeof readStored(row) !== 'number');
  const shown = written.map((row) => find(extractTextFromRichText(readText(row)))).filter((way) => way !== 'unknown');
  const agreeing = shown.filter((way) => way === meaning).length;
  if (2 * agreeing !== shown.length) return { [setting]: 2 * agreeing > shown.length };
  const [first = isDate ? assumedOrder({ property_config: config }) : decimalSignOf()] = shown;
  // What is only assumed to be false is not noted, as another date format may change it.
  return { [setting]: settingsAs(type, stored)[setting] ?? (first === meaning || undefined) };
}

/** How many values a property shows and would not show as another type, in rows that hold what is stored of it. */
export function countUnreadable(before: SchemaProperty, after: SchemaProperty, rows: readonly DatabaseRow[]): number {
  const { property_type: type } = after;
  const [shown, read] = [compileAccessor(before), compileAccessor(after)];
  const textOf = compileAccessor({ ...after, property_type: 'text' });
  const isRead = (row: DatabaseRow): boolean => {
    if (PROPERTY_TYPE_CONFIGS[type]?.isComputed || isComputedProperty(after)) return false;
    // A word that means neither yes nor no is shown like a no.
    if (kindOf(type) === 'checkbox')
      return typeof shown(row) === 'number' || parseFormBoolean(textOf(row)) !== undefined;
    return !isEmptyValue(read(row));
  };
  return rows.filter((row) => shown(row) !== false && !isEmptyValue(shown(row)) && !isRead(row)).length;
}

export const toDraft = ({ property_name, property_type, property_config }: SchemaProperty): EditedDraft => ({
  name: property_name,
  type: property_type,
  config: normalizePropertyConfig(property_type, property_config),
});

/** The options while they are edited: nameless ones stay, and names are not trimmed. */
export function normalizeOptionIds(options: unknown): SelectOption[] {
  return (Array.isArray(options) ? options : []).map(asRecord).map((option, index) => ({
    ...option,
    id: String(option.id || `option_${index + 1}`),
    name: String(option.name ?? ''),
    color: String(option.color || 'default'),
  }));
}

/** The names of the options that a change takes out of the rows. Another type keeps them, unless it has options too. */
export function findRemovedOptions(before: EditedDraft, after: EditedDraft): string[] {
  if (![before, after].every(({ type }) => SELECT_OPTION_TYPES.includes(type))) return [];
  const left = new Set(normalizeOptionIds(after.config.options).map(({ id }) => id));
  return normalizeSelectOptions(before.config.options).flatMap(({ id, name }) => (left.has(id) ? [] : name));
}

export function getRollupFunctionOptions(target?: SchemaProperty) {
  return Object.entries(ROLLUP_FUNCTIONS).flatMap(([value, entry]) =>
    entry && (!target || (entry.supportedTypes?.some((type) => type === target.property_type) ?? true))
      ? { value, label: entry.name, description: entry.description, category: entry.category }
      : [],
  );
}

/** What the formula editor offers to insert. A name that is only quoted is a text in many places. */
export function getFormulaPropertyChips(properties: readonly SchemaProperty[]) {
  const find = propertyFinder(properties);
  return properties.map((property) => ({
    id: property.property_id,
    label: property.property_name,
    type: property.property_type,
    snippet: `prop(${quoteName(reachingName(property, find))})`,
  }));
}

/** Applies a change to a relation's settings. What belongs to the related database goes when that changes. */
export function mergeRelationConfig(config: JsonRecord, change: JsonRecord): JsonRecord {
  const isRetargeted = 'database_id' in change && change.database_id !== config.database_id;
  const reset = { to_property_id: undefined, synced_property_id: undefined, visible_related_properties: [] };
  return { ...normalizeRelationConfig({ ...config, ...change, ...(isRetargeted && reset) }) };
}

export interface DraftErrors {
  name?: string;
  config?: string;
}

/** What is not understood of a formula. Without one, its cells stay empty. */
export function findExpressionFault({ type, config }: EditedDraft, schema: readonly SchemaProperty[]): string {
  const expression = type === 'formula' ? String(config.expression ?? '') : '';
  return expression.trim() && findFormulaFault(expression, schema);
}

/** `others` are the database's properties without the edited one; `stored` is that as it is so far. */
export function validateDraft(
  draft: EditedDraft,
  others: readonly SchemaProperty[],
  stored?: SchemaProperty,
): DraftErrors {
  const { name, type, config } = draft;
  const optionErrors = PROPERTY_TYPE_CONFIGS[type]?.hasOptions ? validateSelectOptions(config.options) : [];
  const errors = optionErrors.length > 0 ? optionErrors : validatePropertyConfig(type, config).errors;
  const hasOtherTitle = others.some(({ property_type }) => property_type === 'title');
  if (type === 'title' && hasOtherTitle) errors.push('This database already has a title property.');
  if (type !== 'title' && stored?.property_type === 'title' && !hasOtherTitle) {
    errors.push('The title property cannot become another type.');
  }
  // One that is stored already keeps nobody from changing something else.
  const isNewFormula = config.expression !== stored?.property_config.expression;
  const fault = isNewFormula && findExpressionFault(draft, stored ? [...others, stored] : others);
  if (fault) errors.push(fault);
  return {
    ...(name.trim() === '' && { name: 'Property name is required' }),
    ...(errors.length > 0 && { config: errors.join(', ') }),
  };
}
