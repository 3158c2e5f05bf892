/*
 * Turns rollup results into texts: the function's label, the value in the cell and the entries of
 * the source list.
 */
import type { PropertyValue, RollupResult } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { formatFormulaValue, formatRollupValue } from '../../engine/computed/display';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { ROLLUP_FUNCTIONS } from '../../engine/rollup/catalog';
import { userNamesOf } from '../values/valueTexts';

const MAX_ITEMS = 3;

/**
 * The later entry wins, so this label replaces one from the catalog. Unknown ids are shown as they
 * are.
 */
const ROLLUP_FUNCTION_LABELS = new Map([
  ...Object.entries(ROLLUP_FUNCTIONS).map(([id, entry]) => [id, entry?.name] as const),
  ['count_unique_values', 'Count unique'],
]);

export const rollupFunctionLabel = (id: string): string => ROLLUP_FUNCTION_LABELS.get(id) ?? id;

/** A rollup's value for its cell; a long list is cut short. */
export function renderRollupValue(value: PropertyValue, functionId: unknown): string {
  // Three values are shown in full. Five become the first two and "+3 more", so a cut list hides
  // at least two.
  const isCut = Array.isArray(value) && value.length > MAX_ITEMS;
  if (isCut) return `${formatRollupValue(value.slice(0, 2), functionId, ON_DEVICE)} +${value.length - 2} more`;
  return formatRollupValue(value, functionId, ON_DEVICE) || '—';
}

/** The entries of the list that shows where a rollup's values come from. */
export function buildRollupSources({ rawValues = [], hasUserIds }: Partial<RollupResult>) {
  return rawValues.map((source, index) => {
    const record = isRecord(source) ? source : { value: source };
    const title = String(record.title || record.name || record.page_title || record.id || `Source ${index + 1}`);
    // Unlike the title, this uses ??, so a value of 0, false or an empty text is kept and not
    // skipped.
    const value = record.value ?? record.display ?? record.plain_text ?? record.content;
    const text = formatFormulaValue(hasUserIds ? userNamesOf(value) : value, ON_DEVICE);
    // Sources without an id use their position as the key.
    return { key: String(record.id ?? `source-${index}`), title, value: text };
  });
}
