import { useSyncExternalStore } from 'react';
import type { ConditionalColorRule, DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import {
  type ColorRuleStyle,
  getCellColorRuleStyle,
  getRowColorRuleStyle,
  normalizeColorRules,
} from '../../engine/layouts/colorRules';
import { type Day, today } from '../../engine/layouts/days';
import { type DatabaseSession, useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';

const NONE: ColorRuleStyle = { className: '', style: {} };
/** One shared object for each color, so that styles compare by identity. */
const STYLES_BY_CLASS = new Map([['', NONE]]);

interface Rules {
  rules: readonly ConditionalColorRule[];
  /** A window may stay open overnight, and then other dates are today's. */
  day: Day;
  styles: WeakMap<DatabaseRow, Map<string, ColorRuleStyle>>;
}

/** The rules of a view in order, made once for all of its rows and cells. */
const known = new WeakMap<readonly SchemaProperty[], WeakMap<object, Rules>>();

function rulesOf(stored: unknown, schema: readonly SchemaProperty[]): Rules | null {
  if (!Array.isArray(stored) || stored.length === 0) return null;
  let ofSchema = known.get(schema);
  if (!ofSchema) {
    ofSchema = new WeakMap();
    known.set(schema, ofSchema);
  }
  let rules = ofSchema.get(stored);
  const day = today();
  if (rules?.day !== day) {
    rules = { rules: normalizeColorRules(stored, schema), day, styles: new WeakMap() };
    ofSchema.set(stored, rules);
  }
  return rules;
}

/** The style that the view's color rules give a row or one of its cells; the same object as long as that stays the same. */
export function colorRuleStyle(
  { rows, schema, views }: DatabaseSession,
  rowId: string,
  property?: SchemaProperty,
): ColorRuleStyle {
  const stored = currentViewOf(views.getState())?.format?.conditional_color_rules;
  const { properties } = schema.getState();
  const found = rulesOf(stored, properties);
  const row = found && rows.getRow(rowId);
  if (!row) return NONE;
  let styles = found.styles.get(row);
  if (!styles) {
    styles = new Map();
    found.styles.set(row, styles);
  }
  const key = property?.property_id ?? '';
  let style = styles.get(key);
  if (!style) {
    const made = property
      ? getCellColorRuleStyle(row, property, found.rules, properties)
      : getRowColorRuleStyle(row, found.rules, properties);
    style = STYLES_BY_CLASS.get(made.className) ?? made;
    STYLES_BY_CLASS.set(made.className, style);
    styles.set(key, style);
  }
  return style;
}

export function useRowColor(rowId: string): ColorRuleStyle {
  const session = useDatabaseSession();
  return useSyncExternalStore(session.subscribe, () => colorRuleStyle(session, rowId));
}
