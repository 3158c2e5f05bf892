import type {
  AutomationAction,
  AutomationTrigger,
  DatabaseRow,
  PropertyValue,
  RowProperties,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { randomSuffix } from '../../../shared/ids';
import { isRecord, ownValue } from '../../../shared/objects';
import { isDateResult } from '../computed/display';
import { holdsTime, kindOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import { getPropertyValue, propertyStub } from '../values/values';
import { compileValueText } from '../values/valueText';
import { AutomationError } from './configuredValues';
import { mapSettings } from './settings';

export const AUTOMATION_TRIGGERS = {
  PAGE_ADDED: 'page_added',
  PROPERTY_EDITED: 'property_edited',
  RECURRING: 'recurring',
} as const;

export const AUTOMATION_ACTIONS = {
  EDIT_PROPERTY: 'edit_property',
  ADD_PAGE: 'add_page',
  EDIT_PAGES: 'edit_pages',
  SEND_NOTIFICATION: 'send_notification',
  OPEN_PAGE: 'open_page',
} as const;

/** The placeholder tokens offered for messages. */
export const AUTOMATION_TOKENS: readonly string[] = [
  '{{page.title}}',
  '{{page.id}}',
  '{{property.status}}',
  '{{property.owner}}',
  '@page',
  '@owner',
];

export function getAutomationTokens(): string[] {
  return [...AUTOMATION_TOKENS];
}

function newId(kind: string): string {
  return `${kind}-${randomSuffix(8)}`;
}

function defaultPropertyId(properties: readonly SchemaProperty[]): string | null {
  const property = properties.find((candidate) => candidate.property_type !== 'title') ?? properties[0];
  return property?.property_id ?? null;
}

export function createAutomationTrigger(
  type: string = AUTOMATION_TRIGGERS.PAGE_ADDED,
  properties: readonly SchemaProperty[] = [],
): AutomationTrigger {
  const id = newId('trigger');
  switch (type) {
    case AUTOMATION_TRIGGERS.PROPERTY_EDITED:
      return { id, type, config: { property_id: defaultPropertyId(properties) } };
    case AUTOMATION_TRIGGERS.RECURRING: {
      const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
      return { id, type, config: { frequency: 'weekly', interval: 1, timezone } };
    }
    default:
      return { id, type: AUTOMATION_TRIGGERS.PAGE_ADDED, config: {} };
  }
}

export function createAutomationAction(
  type: string = AUTOMATION_ACTIONS.EDIT_PROPERTY,
  properties: readonly SchemaProperty[] = [],
): AutomationAction {
  const id = newId('action');
  const property_id = defaultPropertyId(properties);
  switch (type) {
    case AUTOMATION_ACTIONS.ADD_PAGE:
      return { id, type, config: { properties: {} } };
    case AUTOMATION_ACTIONS.EDIT_PAGES:
      return { id, type, config: { property_id, value: null, target: 'filtered_pages' } };
    case AUTOMATION_ACTIONS.SEND_NOTIFICATION:
      return { id, type, config: { message: 'Automation ran for {{page.title}}' } };
    default:
      return { id, type: AUTOMATION_ACTIONS.EDIT_PROPERTY, config: { property_id, value: null } };
  }
}

const TOKEN = /\{\{(?:page\.(title|id)|property\.((?:(?!\{\{)[^}])+))\}\}/g;
/** Written alone, and not as a part of an address. */
const MENTION = /(?<![\w@.+/-])@(page|owner)(?![\w@]|[.-]\w)/g;
/** The server fills tokens too, and many tokens for one long value would multiply it until memory runs out. */
const MAX_FILLED_LENGTH = 1_000_000;

/** Puts the row's values in place of the tokens, once: a value that looks like a token is shown as it is. */
export function fillAutomationTokens<Value>(
  text: Value,
  row: DatabaseRow | null | undefined,
  properties: readonly SchemaProperty[] = [],
  compileText: (property: SchemaProperty) => (value: PropertyValue) => string = () => storedText,
): Value | string {
  if (typeof text !== 'string') return text;
  const textFor = (field: string | undefined, propertyId = '') => {
    if (field === 'id') return row?.id ?? '';
    if (field === 'title') return titleOf(row, properties) || 'Untitled';
    const property = findNamedProperty(properties, propertyId) ?? propertyStub(propertyId);
    return compileText(property)(getPropertyValue(row, property));
  };
  let length = 0;
  return text.replace(TOKEN, (_, field: string | undefined, propertyId: string | undefined) => {
    const value = textFor(field, propertyId);
    length += value.length;
    if (length > MAX_FILLED_LENGTH) throw new Error('The text is too long');
    return value;
  });
}

/** A text of an automation with tokens for the page and the owner. Messages may name them the way people mention each other. */
function withMentionTokens(text: string, properties: readonly SchemaProperty[], key?: string): string {
  if (key !== 'message') return text;
  const hasOwner = findNamedProperty(properties, 'owner') !== undefined;
  return text.replace(MENTION, (mention, name: string) => {
    if (name === 'page') return '{{page.title}}';
    return hasOwner ? '{{property.owner}}' : mention;
  });
}

/** What the tokens of a text call their properties. */
const propertyTokensIn = (text: string): string[] => [...text.matchAll(TOKEN)].flatMap(([, , name]) => name ?? []);

/** Whether the settings of a view, a button or an automation name a property, by its id or in a token. */
export function doSettingsName(settings: unknown, id: string, schema: readonly SchemaProperty[]): boolean {
  let isNamed = false;
  mapSettings(settings, (text, propertyId, key) => {
    const names = propertyTokensIn(withMentionTokens(text, schema, key));
    isNamed ||=
      (propertyId ?? text) === id || names.some((name) => findNamedProperty(schema, name)?.property_id === id);
    return text;
  });
  return isNamed;
}

/** Rewrites tokens so that they go on meaning the same properties after some have changed their names. */
export const followTokenNames =
  (before: readonly SchemaProperty[], after: readonly SchemaProperty[]) =>
  (text: string, key?: string): string => {
    const withTokens = withMentionTokens(text, before, key);
    const followed = withTokens.replace(TOKEN, (token, _, name: string = '') => {
      const old = findNamedProperty(before, name);
      const later = after.find(({ property_id }) => property_id === old?.property_id);
      const reaches = (written: string) => {
        const [read] = propertyTokensIn(written);
        return read !== undefined && findNamedProperty(after, read) === later;
      };
      const isSameName = old?.property_id === name || later?.property_name === old?.property_name;
      if (!later || (isSameName && reaches(token))) return token;
      // A name can also be that of another property, or hold braces.
      const named = `{{property.${later.property_name}}}`;
      return reaches(named) ? named : `{{property.${later.property_id}}}`;
    });
    return followed === withTokens ? text : followed;
  };

/** A message shows values as their cells do. */
function fillMessage(text: string, { row, properties = [], time }: AutomationRun): string {
  const withTokens = withMentionTokens(text, properties, 'message');
  return fillAutomationTokens(withTokens, row, properties, (property) => compileValueText(property, time));
}

function titleOf(row: DatabaseRow | null | undefined, properties: readonly SchemaProperty[]): string {
  const property = properties.find((candidate) => candidate.property_type === 'title');
  return extractTextFromRichText(getPropertyValue(row, property ?? propertyStub('title', 'title')));
}

/** Nobody sees the generated id of a property that they added, so a token may use its name. */
const findNamedProperty = (properties: readonly SchemaProperty[], id: string): SchemaProperty | undefined =>
  properties.find((candidate) => candidate.property_id === id) ??
  properties.find((candidate) => candidate.property_name === id) ??
  properties.find((candidate) => candidate.property_name.toLowerCase() === id.toLowerCase());

/** A value in a form that can be stored again. */
function storedText(value: unknown): string {
  if (Array.isArray(value)) return value.map((element) => firstText(element, 'name', 'email', 'id')).join(', ');
  return firstText(value, 'name', 'email', 'display', 'value', 'address', 'start');
}

function firstText(value: unknown, ...keys: string[]): string {
  if (!isRecord(value)) return extractTextFromRichText(value);
  const found = keys.map((key) => value[key]).find((entry) => entry !== null && entry !== undefined && entry !== '');
  return found === undefined ? '' : extractTextFromRichText(found);
}

/** For texts: people read dates there, where the other types read them back. */
function compileWrittenText(property: SchemaProperty, time: TimeContext): (value: PropertyValue) => string {
  const textOf = compileValueText(property, time);
  const isDate = holdsTime(property.property_type);
  return (value) => ((isDate || isDateResult(value)) && textOf(value)) || storedText(value);
}

type Filling = Pick<AutomationRun, 'row' | 'properties' | 'time'>;

/**
 * Fills the tokens of every text inside a configured value for a property. One that names nothing would empty what it is
 * written to.
 */
function fillValue(value: unknown, targetId: string, run: Filling): PropertyValue {
  const { row, properties = [], time } = run;
  if (Array.isArray(value)) return value.map((element) => fillValue(element, targetId, run));
  if (isRecord(value))
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, fillValue(entry, targetId, run)]));
  const tokens = typeof value === 'string' && properties.length > 0 ? value.matchAll(TOKEN) : [];
  for (const [, , name] of tokens) {
    if (name && !findNamedProperty(properties, name))
      throw new AutomationError(`There is no property called "${name}"`);
  }
  const { property_type: type = 'title' } = properties.find(({ property_id }) => property_id === targetId) ?? {};
  const compileText = kindOf(type) === 'text' ? compileWrittenText : () => storedText;
  return fillAutomationTokens(value, row, properties, (property) => compileText(property, time));
}

/** The event that opens a row when no click did. */
export interface RowOpenEvent {
  target?: unknown;
  stopPropagation: () => void;
}

export const NO_EVENT: RowOpenEvent = { target: null, stopPropagation: () => undefined };

export interface Automation {
  id?: string;
  actions?: readonly AutomationAction[];
}

export interface AutomationCallbacks {
  onUpdateCell?: (rowId: string, propertyId: string, value: PropertyValue) => unknown;
  onCreateRow?: (created: { initialProps: RowProperties }) => unknown;
  onSendNotification?: (message: string, row: DatabaseRow | null, automation: Automation) => unknown;
  onRowClick?: (event: RowOpenEvent, row: DatabaseRow | null) => unknown;
}

export interface AutomationRun extends AutomationCallbacks {
  automation: Automation;
  time: TimeContext;
  /** The row whose values fill the tokens. */
  row?: DatabaseRow | null;
  /** The rows that the automation may edit. */
  rows?: readonly DatabaseRow[];
  properties?: readonly SchemaProperty[];
  event?: RowOpenEvent;
}

export type AutomationActionResult =
  | { type: 'edit_property'; rowId: string; propertyId: string; value: PropertyValue }
  | { type: 'add_page'; row: unknown; initialProps: RowProperties }
  | { type: 'edit_pages'; rowIds: string[]; propertyId: string | null; value: PropertyValue }
  | { type: 'send_notification'; message: string }
  | { type: 'open_page'; rowId: string | null };

/** Carries out the actions one after another; a callback that fails ends the run. */
export async function runAutomationActions(run: AutomationRun): Promise<{ results: AutomationActionResult[] }> {
  const results: AutomationActionResult[] = [];
  for (const action of run.automation.actions ?? []) {
    const result = await runAction(action, run);
    if (result) results.push(result);
  }
  return { results };
}

async function runAction(action: AutomationAction, run: AutomationRun): Promise<AutomationActionResult | null> {
  const { automation, row = null, rows = [] } = run;
  // Stored actions may lack their settings.
  const config: unknown = action.config;
  const propertyId = String(ownValue(config, 'property_id') || '');
  const fillIn = (value: unknown, targetId = propertyId) => fillValue(value ?? null, targetId, run);
  switch (action.type) {
    case 'edit_property': {
      if (!row?.id || !propertyId) return null;
      const value = fillIn(ownValue(config, 'value'));
      await run.onUpdateCell?.(row.id, propertyId, value);
      return { type: action.type, rowId: row.id, propertyId, value };
    }
    case 'add_page': {
      const configured = ownValue(config, 'properties');
      const values = Object.entries(isRecord(configured) ? configured : {});
      const initialProps = Object.fromEntries(values.map(([id, value]) => [id, fillIn(value, id)]));
      const created = await run.onCreateRow?.({ initialProps });
      return { type: action.type, row: created ?? null, initialProps };
    }
    case 'edit_pages': {
      const wanted = ownValue(config, 'row_ids');
      const targets = Array.isArray(wanted) && wanted.length > 0 ? rows.filter(({ id }) => wanted.includes(id)) : rows;
      const value = fillIn(ownValue(config, 'value'));
      const rowIds = targets.map(({ id }) => id).filter(Boolean);
      if (propertyId) for (const rowId of rowIds) await run.onUpdateCell?.(rowId, propertyId, value);
      return { type: action.type, rowIds, propertyId: propertyId || null, value };
    }
    case 'send_notification': {
      const message = fillMessage(String(ownValue(config, 'message') ?? ''), run);
      await run.onSendNotification?.(message, row, automation);
      return { type: action.type, message };
    }
    case 'open_page':
      await run.onRowClick?.(run.event ?? NO_EVENT, row);
      return { type: action.type, rowId: row?.id ?? null };
    default:
      return null;
  }
}
