/*
 * Turns a button's stored settings into the effect of a click. The settings may be of any shape,
 * so they are normalized first, and the action that results picks one of three paths: record the
 * click in the button's own cell, set another property, or open the row. Setting a property runs
 * as an automation with a single action, whose filled value is converted to the form of the target
 * before it reaches the cell callback. The click handler returns at once with what it started; a
 * fault on the automation path arrives later through the failure callback.
 */
import type {
  ButtonColor,
  ButtonConfig,
  ButtonValue,
  DatabaseRow,
  PropertyValue,
  SchemaProperty,
} from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { ON_DEVICE } from '../dates/calendar';
import type { FindPeople } from '../transfer/typedLists';
import { OPTION_COLOR_NAMES } from '../values/presentation';
import { getRawPropertyValue, propertyStub, toNumberValue } from '../values/values';
import { type AutomationCallbacks, NO_EVENT, type RowOpenEvent, runAutomationActions } from './automations';
import { AutomationError, requireProperty, toConfiguredValue } from './configuredValues';

/**
 * A stored color of "default" is not in this list, so normalizing turns it into blue.
 */
export const BUTTON_COLORS: readonly ButtonColor[] = OPTION_COLOR_NAMES.filter((color) => color !== 'default');

export const BUTTON_ACTIONS = {
  MARK_CLICKED: 'mark_clicked',
  SET_PROPERTY: 'set_property',
  OPEN_PAGE: 'open_page',
} as const;

export function getDefaultButtonConfig(): ButtonConfig {
  return { label: 'Button', color: 'blue', action: { type: 'mark_clicked' } };
}

/**
 * Each field falls back by itself, so one bad field does not cost the others. A label of "  Go "
 * becomes "Go", a blank one becomes "Button", and keys other than these three are dropped.
 */
export function normalizeButtonConfig(config: unknown): ButtonConfig {
  const stored = isRecord(config) ? config : {};
  return {
    label: (typeof stored.label === 'string' && stored.label.trim()) || 'Button',
    color: isOneOf(BUTTON_COLORS, stored.color) ? stored.color : 'blue',
    action: normalizeAction(stored.action),
  };
}

function normalizeAction(value: unknown): ButtonConfig['action'] {
  const stored = isRecord(value) ? value : {};
  if (stored.type === 'open_page') return { type: 'open_page' };
  const target = typeof stored.target_property_id === 'string' ? stored.target_property_id.trim() : '';
  // Setting a property without a usable target falls back to recording the click. Only a null or
  // missing value is replaced here; 0 and false are kept.
  return stored.type === 'set_property' && target
    ? { type: 'set_property', target_property_id: target, value: stored.value ?? '' }
    : { type: 'mark_clicked' };
}

/** What a button stores when it is clicked once more. */
export function buildButtonClickValue(row: DatabaseRow, propertyId: string, now = new Date()): ButtonValue {
  const stored = getRawPropertyValue(row, propertyStub(propertyId));
  const previous = isRecord(stored) ? stored : {};
  // The earlier fields are spread first so that unknown ones survive while the fields below win. A
  // stored count of 3 becomes 4, and a count that gives no number starts again at 1.
  return {
    ...previous,
    type: 'button',
    clicked: true,
    clicked_at: now.toISOString(),
    click_count: (toNumberValue(previous.click_count) ?? 0) + 1,
  };
}

/** The reader of lists is loaded by the first button that sets one. */
const compileListReader = (findPeople: FindPeople) => async (target: SchemaProperty, typed: PropertyValue) =>
  (await import('../transfer/typedLists')).readTypedList(target, typed, findPeople);

export interface ButtonClick extends Pick<AutomationCallbacks, 'onUpdateCell' | 'onRowClick'> {
  row: DatabaseRow | null | undefined;
  property: Partial<SchemaProperty> | null | undefined;
  /** The schema, so that the value to set takes the form of the property it is set on. */
  properties?: readonly SchemaProperty[];
  /** Links the names that a button sets to people; without it they stay names. */
  findPeople?: FindPeople;
  event?: RowOpenEvent;
  /**
   * Used only for the time of a recorded click; setting a property works with the device's time
   * instead.
   */
  now?: Date;
  /** Told when the value could not be set. */
  onFailure?: (error: unknown) => void;
}

/**
 * Tells what the click started, not what was saved: a "set_property" result is returned even if
 * the write fails afterwards.
 */
export type ButtonClickResult =
  | { type: 'noop'; reason: 'missing_row_or_property' }
  | { type: 'mark_clicked'; propertyId: string; value: ButtonValue }
  | { type: 'open_page'; propertyId: string }
  | {
      type: 'set_property';
      propertyId: string;
      targetPropertyId: string;
      /** As configured: with its tokens. */
      value: PropertyValue;
      engine: { results: Array<{ type: 'edit_property'; rowId: string; propertyId: string; value: PropertyValue }> };
    };

export function handleButtonClick(click: ButtonClick): ButtonClickResult {
  const { row, property, properties = [], onUpdateCell, onRowClick, event = NO_EVENT, now, onFailure } = click;
  const { findPeople = async () => new Map() } = click;
  // An empty property_id also falls through to id, because the test is for truthiness.
  const propertyId = property?.property_id || property?.id;
  if (!row?.id || !propertyId) return { type: 'noop', reason: 'missing_row_or_property' };
  const { action } = normalizeButtonConfig(property?.property_config ?? property?.config);
  switch (action.type) {
    case 'set_property': {
      const { target_property_id: targetPropertyId, value } = action;
      const automation = {
        id: `${propertyId}-button-action`,
        actions: [{ id: 'set', type: 'edit_property' as const, config: { property_id: targetPropertyId, value } }],
      };
      // Not awaited, so the result below is returned without waiting for the run. The catch at the
      // end keeps a rejection from going unhandled.
      void runAutomationActions({
        automation,
        time: ON_DEVICE,
        row,
        properties,
        onUpdateCell(rowId, id, filled) {
          // Without a schema there is no property to convert for, so the filled value is passed on
          // as it is.
          if (properties.length === 0) return onUpdateCell?.(rowId, id, filled);
          const target = requireProperty(properties, id);
          // This value hides the configured one of the same name outside; the returned result uses
          // the outer one.
          const value = toConfiguredValue(target, filled, ON_DEVICE, compileListReader(findPeople), row);
          // The cell shows a single value at once.
          if (!(value instanceof Promise)) return onUpdateCell?.(rowId, id, value);
          return value.then((list) => onUpdateCell?.(rowId, id, list));
        },
      }).catch((error: unknown) => {
        console.error('A button could not set its property:', error);
        const isFault = error instanceof AutomationError;
        // Only faults in the settings get the advice, which is why their messages end without a
        // period. Other errors are passed on unchanged.
        onFailure?.(isFault ? new Error(`${error.message}. Change the settings of this button.`) : error);
      });
      const result = { type: 'edit_property' as const, rowId: row.id, propertyId: targetPropertyId, value };
      return { type: 'set_property', propertyId, targetPropertyId, value, engine: { results: [result] } };
    }
    case 'open_page':
      onRowClick?.(event, row);
      return { type: 'open_page', propertyId };
    // Also reached by settings that could not be understood, since normalizing turns those into
    // "mark_clicked".
    default: {
      const value = buildButtonClickValue(row, propertyId, now);
      onUpdateCell?.(row.id, propertyId, value);
      return { type: 'mark_clicked', propertyId, value };
    }
  }
}
