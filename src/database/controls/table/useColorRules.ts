/*
 * Works out the class and style that a view's conditional colour rules give to a row or a cell.
 * The rules are normalized once per schema and stored rule list, and each result is kept per row
 * object and property, so many cells can ask cheaply.
 */
import { useStore } from 'zustand';
import {
  type ColorRuleStyle,
  getCellColorRuleStyle,
  getRowColorRuleStyle,
  normalizeColorRules,
} from '../../engine/colorRules';
import type { ConditionalColorRule, DatabaseRow, SchemaProperty } from '../../engine/types';
import { useDatabaseSession } from '../session/session';
import { currentViewOf } from '../session/viewStore';

const NONE: ColorRuleStyle = { className: '', style: {} };

interface Rules {
  rules: readonly ConditionalColorRule[];
  /**
   * Keyed by the row object: a row must be replaced, not changed in place, for its colours to be
   * worked out anew.
   */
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
  if (!rules) {
    rules = { rules: normalizeColorRules(stored, schema), styles: new WeakMap() };
    ofSchema.set(stored, rules);
  }
  return rules;
}

/** How the view's colour rules dress a row, or one cell of it. */
export function useColorRules(rowId: string, property?: SchemaProperty): ColorRuleStyle {
  const { rows, schema, views } = useDatabaseSession();
  const stored = useStore(views, (state) => currentViewOf(state)?.format?.conditional_color_rules);
  // This selector runs on each change of the rows, so it must return the same object while nothing
  // differs; a fresh one each time would redraw the cell without end.
  return useStore(rows, () => {
    if (!stored) return NONE;
    const { properties } = schema.getState();
    const found = rulesOf(stored, properties);
    const row = rows.getRow(rowId);
    if (!found || !row) return NONE;
    let styles = found.styles.get(row);
    if (!styles) {
      styles = new Map();
      found.styles.set(row, styles);
    }
    const key = property?.property_id ?? '';
    let style = styles.get(key);
    if (!style) {
      style = property
        ? getCellColorRuleStyle(row, property, found.rules, properties)
        : getRowColorRuleStyle(row, found.rules, properties);
      // Results without a class all become the shared `NONE`, so a cell that stays uncoloured
      // compares as equal even when its row is replaced.
      styles.set(key, style.className ? style : NONE);
    }
    return style.className ? style : NONE;
  });
}
