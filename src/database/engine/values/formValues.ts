import type {
  PropertyValue,
  RowProperties,
  SchemaProperty,
  TimeContext,
  ViewFormat,
} from '../../../shared/databaseTypes';
import { isRecord, memoizeByText, ownValue } from '../../../shared/objects';
import { isBareDay, readInstant, wallDay } from '../dates/calendar';
import { normalizeDateConfig } from '../dates/dates';
import { compileTextWriter } from './earlierValues';
import { fromDateInputValue, toDateInputValue } from './format';
import { normalizePlaceValue, parseFormBoolean, toNumberValue } from './plainValues';
import { kindOf, typesHolding } from './propertyTypes';
import { extractTextFromRichText, toRichText } from './text';
import { readTypedNumber } from './typedNumbers';

/** Neither a form nor an import writes values of these types. */
export const NON_WRITABLE_PROPERTY_TYPES = typesHolding('id', 'time', 'author', 'files', 'result', 'links');

export function getWritableProperties(schema: readonly SchemaProperty[]): SchemaProperty[] {
  return schema.filter((property) => {
    const type = property.property_type;
    return Boolean(property.property_id) && !NON_WRITABLE_PROPERTY_TYPES.some((name) => name === type);
  });
}

/** Turns what was typed into or read for one property into the value to store; undefined when it means none. */
export function compileValueReader(property: SchemaProperty, time: TimeContext): (value: unknown) => PropertyValue {
  const read = valueReader(property, time);
  const isCheckbox = kindOf(property.property_type) === 'checkbox';
  return (value) => (isMissing(value) && !isCheckbox ? undefined : read(value));
}

function isMissing(value: unknown): boolean {
  return value === null || value === undefined || value === '' || (Array.isArray(value) && value.length === 0);
}

function valueReader(property: SchemaProperty, time: TimeContext): (value: unknown) => PropertyValue {
  const { property_type, property_config } = property;
  switch (kindOf(property_type)) {
    case 'text': {
      if (property_type === 'title') return (value) => toRichText(extractTextFromRichText(value));
      const write = compileTextWriter(property);
      return (value) => write(toRichText(extractTextFromRichText(value)));
    }
    case 'number':
      return (value) => (typeof value === 'string' ? readTypedNumber(value) : toNumberValue(value)) ?? undefined;
    case 'checkbox':
      return parseFormBoolean;
    case 'date': {
      const readText = memoizeByText((text) => readDateText(text, property_config, time) || undefined);
      return (value) => {
        if (isRecord(value)) return value.start ? value : undefined;
        const text = String(value);
        if (text.endsWith('Z') && OWN_INSTANT.test(text)) return text;
        return EXPORTED_INSTANT.test(text) ? readExported(text) : readText(text);
      };
    }
    case 'options':
    case 'people':
      return (value) => (Array.isArray(value) ? value : [value]);
    case 'place':
      return normalizePlaceValue;
    case 'contact':
      return (value) => extractTextFromRichText(value).trim();
    case 'option':
    case 'url':
    case 'button':
    case 'id':
    case 'time':
    case 'author':
    case 'files':
    case 'result':
    case 'links':
      return (value) => value;
  }
}

const DAY_OF_EVERY_YEAR = /(?:0[1-9]|1[0-2])-(?:0[1-9]|1\d|2[0-8])|(?:0[13-9]|1[0-2])-(?:29|30)|(?:0[13578]|1[02])-31/;
const OWN_SECOND = String.raw`^\d{4}-(?:${DAY_OF_EVERY_YEAR.source})T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d`;
/** An instant in the very form in which the product stores it, which needs no parsing. */
const OWN_INSTANT = new RegExp(String.raw`${OWN_SECOND}\.\d{3}Z$`);
/** The same as its files hold it, which needs less. */
const EXPORTED_INSTANT = new RegExp(String.raw`${OWN_SECOND}[+-](?:0\d|1[0-4]):[0-5]\d$`);

/** Large files have many moments, and where the clocks are those of UTC, nothing is to be calculated. */
const readExported = (text: string): string =>
  text.endsWith('+00:00') ? `${text.slice(0, -6)}.000Z` : new Date(text).toISOString();

const INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})$/i;

/** "05-01-2024" is ambiguous and "2024-02-30" does not exist; neither may be stored as some other day. */
function startsWithCalendarDay(text: string): boolean {
  const [year, month, day] = /^(\d{4})-(\d{1,2})-(\d{1,2})(?:T\S*)?$/.exec(text)?.slice(1).map(Number) ?? [];
  return Boolean(year && month && day && new Date(wallDay(year, month, day)).getUTCMonth() + 1 === month);
}

/**
 * An instant with its zone, as exports write it, is that instant; everything else is read as it is typed into the date
 * input. Where the property has no times, the day alone is stored, which is that day in every time zone.
 */
function readDateText(text: string, config: unknown, time: TimeContext): string {
  const trimmed = text.trim();
  if (!startsWithCalendarDay(trimmed)) return '';
  if (!INSTANT.test(trimmed)) {
    const { include_time, timezone } = normalizeDateConfig(config);
    const hasMidnight = include_time && (timezone === 'UTC' || !time.isZoneAssumed);
    if (!hasMidnight && isBareDay(trimmed)) return trimmed;
    const start = fromDateInputValue(trimmed, config, time);
    return include_time ? start : toDateInputValue(start, config, time);
  }
  const instant = readInstant(trimmed, 'UTC');
  return Number.isNaN(instant) ? '' : new Date(instant).toISOString();
}

/** The properties of a new row from plain values by property id. */
export function buildRowPropertiesFromValues(
  schema: readonly SchemaProperty[],
  values: Readonly<Record<string, unknown>>,
  time: TimeContext,
): RowProperties {
  const entries = getWritableProperties(schema).map((property): [string, PropertyValue] => [
    property.property_id,
    compileValueReader(property, time)(ownValue(values, property.property_id)),
  ]);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

export const FORM_ACCESS_MODES = { WORKSPACE: 'workspace', WEB: 'web', CLOSED: 'closed' } as const;
export type FormAccessMode = (typeof FORM_ACCESS_MODES)[keyof typeof FORM_ACCESS_MODES];

/** Who may fill in a form view. */
export function getFormAccessMode(format: ViewFormat | null | undefined): FormAccessMode {
  const mode = format?.form_access || format?.form_access_mode;
  if (mode === FORM_ACCESS_MODES.WEB || format?.accepts_public_submissions === true) return FORM_ACCESS_MODES.WEB;
  if (mode === FORM_ACCESS_MODES.CLOSED || format?.is_form_closed === true) return FORM_ACCESS_MODES.CLOSED;
  return FORM_ACCESS_MODES.WORKSPACE;
}

export interface FormSubmitState {
  canSubmit: boolean;
  reason: 'closed' | 'workspace_required' | null;
}

export function getFormSubmitState(
  format: ViewFormat | null | undefined,
  { isPublicAccess = false } = {},
): FormSubmitState {
  const mode = getFormAccessMode(format);
  if (mode === FORM_ACCESS_MODES.CLOSED) return { canSubmit: false, reason: 'closed' };
  if (mode === FORM_ACCESS_MODES.WORKSPACE && isPublicAccess) return { canSubmit: false, reason: 'workspace_required' };
  return { canSubmit: true, reason: null };
}
