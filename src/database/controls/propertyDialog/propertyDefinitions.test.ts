/*
 * Checks the rules for editing a property without rendering the dialog: what validation refuses,
 * what saving keeps, and how a column is read after its type changes. Most cases about changed
 * types go through one helper that repeats the path of a save, from the draft over the found
 * change to the stored settings. Chaining that helper shows which settings survive a detour
 * through other types.
 */
import { expect, it } from 'vitest';
import { deviceTimeZone } from '../../../platform/deviceZone';
import type { JsonRecord, PropertyType, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileFormula } from '../../engine/formula/evaluate';
import { getDefaultPropertyConfig } from '../../engine/rows/firstSettings';
import { property, row } from '../../engine/testing';
import { applyPropertyChange, findPropertyChange } from '../../engine/values/propertyChanges';
import { compileAccessor } from '../../engine/values/values';
import {
  asOtherType,
  countUnreadable,
  findDatesSeen,
  findWriting,
  getConfigForNewType,
  getFormulaPropertyChips,
  getRollupFunctionOptions,
  mergeRelationConfig,
  normalizePropertyForSave,
  toDraft,
  validateDraft,
  withOptionsOfRows,
} from './propertyDefinitions';

/**
 * Holds a title already, so a second one is refused below.
 */
const others = [property('Name', 'title')];
/**
 * Options with nothing but a name, as before saving gives them an id and a color.
 */
const named = (...names: string[]) => ({ options: names.map((name) => ({ name })) });

// Names of options are compared without outer spaces and case, so "Done" and " done " clash. A
// relation needs a related database unless it is marked as imported.
it.each([
  [' ', 'text', {}, { name: 'Property name is required' }],
  ['A', 'status', named('Done', ' done '), { config: 'Duplicate option: done' }],
  ['A', 'select', named(' '), { config: 'Options cannot be empty' }],
  ['A', 'relation', {}, { config: 'Select a related database before saving this relation.' }],
  ['A', 'relation', { imported_static: true }, {}],
  ['A', 'title', {}, { config: 'This database already has a title property.' }],
])('validates the name %j of type %s with %j', (name, type, config, errors) => {
  expect(validateDraft({ name, type, config }, others)).toEqual(errors);
});

// No other property is a title here, so this one may not become a text.
it('keeps the only title property a title', () => {
  expect(validateDraft({ name: 'A', type: 'text', config: {} }, [], property('A', 'title')).config).toMatch(
    /title property/,
  );
});

// No relation is in this list, since it cannot be saved before a database is chosen.
it.each(['button', 'unique_id', 'place', 'number', 'date', 'status', 'formula'])(
  'starts a %s with settings that can be saved',
  (type) => {
    expect(validateDraft({ name: 'A', type, config: getDefaultPropertyConfig(type) }, others)).toEqual({});
  },
);

// " Go " is trimmed and gets an id made from its name, while the empty option is dropped. A text
// keeps neither.
it('saves options only for the types that have them', () => {
  const configOf = (type: string) => normalizePropertyForSave({ name: 'A', type, config: named(' Go ', '') }).config;
  expect(configOf('text')).toEqual({});
  expect(configOf('select')).toEqual({ options: [{ id: 'option_go', name: 'Go', color: 'default' }] });
});

/** What is stored once the dialog has saved a property with another type, or with changed settings. */
function saved(stored: SchemaProperty, type: PropertyType, settings: JsonRecord = {}): SchemaProperty {
  // Settings given by the test win over those that the dialog would start the type with.
  const draft = { name: 'A', type, config: { ...getConfigForNewType(type, stored), ...settings } };
  // Only the difference between the opened and the saved draft is passed on, not the whole
  // property.
  const change = findPropertyChange(toDraft(stored), normalizePropertyForSave(draft));
  const before = { name: 'A', type: stored.property_type, config: stored.property_config };
  // The round trip through JSON drops undefined keys, so a setting cannot be removed by setting it
  // to undefined and still pass here.
  return property('A', type, applyPropertyChange(before, JSON.parse(JSON.stringify(change))).config);
}

const options = [{ id: 'option_go_x1', name: 'Go', color: 'red' }];
const DUE = { date_format: 'year_month_day', include_time: true, reminder: '1_hour_before', recurrence: 'weekly' };
// Each row names the types that the column passes through before it returns. The number with a
// progress ring is even a number once on its way, which must not wipe its settings.
it.each<[PropertyType, JsonRecord, PropertyType[]]>([
  ['status', { options }, ['select']],
  ['multi_select', { options }, ['text']],
  ['select', { options }, ['number', 'text']],
  ['number', { format: 'euro', precision: 2 }, ['text']],
  ['number', { format: 'progress_ring', progress_max: 8 }, ['select', 'date', 'number', 'text']],
  ['date', DUE, ['text', 'number', 'date', 'text']],
  ['place', { default_country: 'Peru', include_coordinates: false }, ['text']],
  ['button', { label: 'Go', color: 'red', action: { type: 'open_page' } }, ['checkbox']],
  ['relation', { database_id: 'b', two_way: true, relation_limit: 3 }, ['text']],
])('brings the settings of a %s back: %j, after it was %j', (type, settings, between) => {
  // The column is saved once for each type, each time on top of the last result. Further keys are
  // allowed, as the settings kept for other types are stored along with these.
  const start = property('A', type, settings);
  expect([...between, type].reduce((stored, to) => saved(stored, to), start).property_config).toMatchObject(settings);
  // As long as nothing is saved, the dialog has them, too.
  expect(saved(start, type).property_config).toMatchObject(settings);
});

// The euro is kept while the column holds dates. Once it is a number again with yen, the yen
// replaces it, and later changes bring back the yen.
it('keeps the newest settings of each type, and those of no other one', () => {
  const price = saved(property('A', 'number', { format: 'euro' }), 'date', { include_time: true });
  expect(price.property_config).toMatchObject({ include_time: true, kept_settings: { number: { format: 'euro' } } });
  const again = saved(saved(price, 'number', { format: 'yen' }), 'text');
  // A text has no settings of its own here, so nothing but the kept ones may remain.
  expect(Object.keys(again.property_config)).toEqual(['kept_settings']);
  // The progress_max was never set in this test; it is filled in when the type starts again.
  expect(getConfigForNewType('number', again)).toEqual({ format: 'yen', progress_max: 100 });
});

// How texts are written stays with the column while its type does, even if another setting
// changes. As a text it is no longer among the current settings.
it.each([
  ['date', { is_day_first: true }],
  ['number', { has_decimal_comma: true }],
])('goes on reading the texts of a %s as they were written', (type, writing) => {
  expect(saved(property('A', type, writing), type, { own: 1 }).property_config).toMatchObject(writing);
  expect(saved(property('A', type, writing), 'text').property_config).not.toMatchObject(writing);
});

/**
 * The first two can only be day first, which settles that 05/04 is the 5th of April.
 */
const TRIPS = ['13/04/2026', '25/04/2026', '05/04/2026'];
/**
 * "0,50" shows a decimal comma, so the dot in "1.250" separates thousands and gives 1250.
 */
const PRICES = ['0,50', '1.250', '3'];
const DAY_FIRST = { date_format: 'day_month_year' };
// Clear texts decide for the unclear ones. Where later texts are all unclear, the earlier finding
// holds: 06/04 stays the 6th of April. One clear text against another also keeps it, and the odd
// one turns blank, but two month-first texts against one day-first turn it round. The chosen date
// format decides only if neither the texts nor an earlier finding do: 05/04 alone is then the 5th
// of April.
it.each<[PropertyType, string[], PropertyValue[], PropertyValue[], JsonRecord?]>([
  ['date', TRIPS, ['04/13/2026', '04/25/2026', '05/04/2026'], ['2026-04-13', '2026-04-25', '2026-05-04']],
  ['date', TRIPS, ['06/04/2026', '2026-04-25', '05/04/2026'], ['2026-04-06', '2026-04-25', '2026-04-05']],
  ['date', TRIPS, ['04/13/2026', '25/04/2026', '05/04/2026'], ['', '2026-04-25', '2026-04-05']],
  ['date', TRIPS, ['25/04/2026', '04/13/2026', '04/14/2026'], ['', '2026-04-13', '2026-04-14']],
  ['date', ['04/13/2026', '05/04/2026'], ['13/04/2026', '05/04/2026'], ['2026-04-13', '2026-04-05']],
  ['date', ['04/13/2026', '05/04/2026'], ['06/04/2026', '05/04/2026'], ['2026-06-04', '2026-05-04'], DAY_FIRST],
  ['date', ['05/04/2026'], ['05/04/2026'], ['2026-04-05'], DAY_FIRST],
  ['number', PRICES, ['0.50', '1.250', '3'], [0.5, 1.25, 3]],
  ['number', PRICES, ['2.000', '1.250', '3'], [2000, 1250, 3]],
  // The first was edited while the column held numbers.
  ['number', PRICES, [2.5, '1.250', '3'], [2.5, 1250, 3]],
  ['number', ['0.50', '1.250'], ['0,50', '1.250'], [0.5, 1250]],
])('reads a column that becomes a %s by its texts, %j, and later by what they are then: %j', (type, ...texts) => {
  const [first, later, expected, settings] = texts;
  // Does what retype does in the dialog: finds the writing from the rows, saves it with the new
  // type, and reads the rows with the result.
  const become = (stored: SchemaProperty, values: PropertyValue[]) => {
    const rows = values.map((value, index) => row(String(index), { A: value }));
    const config = { ...getConfigForNewType(type, stored), ...settings };
    const retyped = saved(stored, type, { ...settings, ...findWriting(stored, { type, config }, rows) });
    return { retyped, shown: rows.map(compileAccessor(asOtherType(retyped, type))) };
  };
  // With its first texts, the column must show every value.
  const { retyped, shown } = become(property('A', 'text'), first);
  expect(shown).not.toContain('');
  // The column goes back to text in between, so the finding has to survive among the kept settings
  // until the type returns.
  expect(become(saved(retyped, 'text'), later).shown).toEqual(expected);
});

// The note says whether all dates come from the time when the column held dates. It has to outlast
// the next types, too.
it('notes where the dates of a column were seen when it becomes another type, for as long as they are kept', () => {
  const become = (stored: SchemaProperty, type: PropertyType) => saved(stored, type, findDatesSeen(stored));
  const seen = (areAll: boolean) => ({ earlier_dates: { zone: deviceTimeZone(), are_all: areAll } });
  const text = become(property('A', 'date'), 'text');
  expect(text.property_config).toMatchObject(seen(true));
  expect(become(text, 'select').property_config).toMatchObject(seen(true));
  // Copied before its settings are replaced. Having had another type does not spoil the note here,
  // as the earlier one is still kept.
  const again = { ...become(text, 'date') };
  again.property_config = { ...again.property_config, had_other_type: true };
  expect(become(again, 'text').property_config).toMatchObject(seen(true));
  // With another type before and no earlier note, it cannot be said of all dates.
  const typed = property('A', 'date', { had_other_type: true });
  expect(become(typed, 'text').property_config).toMatchObject(seen(false));
});

// The text "option_price" looks like an id. It becomes an option only if the rows hold no ids;
// "option_size" is given as a name and becomes one either way. An entry with an id of its own is
// never added.
it('makes options of the texts of a column that becomes a choice, but not of ids that its rows still hold', () => {
  const values = ['option_price', 'Tea', { name: 'option_size' }, { id: 'a', name: 'Known' }];
  const names = (holdsIds: boolean) =>
    withOptionsOfRows(property('T', 'select'), values, holdsIds).map(({ name }) => name);
  expect(names(false)).toEqual(['option_price', 'Tea', 'option_size']);
  expect(names(true)).toEqual(['Tea', 'option_size']);
});

it('forgets the reverse property and the preview when the related database changes', () => {
  const config = { database_id: 'a', to_property_id: 'p', visible_related_properties: ['x'], other: 1 };
  // Without another database everything stays, and the limit is cut to a whole number: 2.7 becomes
  // 2.
  expect(mergeRelationConfig(config, { relation_limit: 2.7 })).toMatchObject({ ...config, relation_limit: 2 });
  // The reverse property and the preview belong to database a, so they go, while the unrelated
  // setting stays.
  const moved = mergeRelationConfig(config, { database_id: 'b' });
  expect(moved).toMatchObject({ database_id: 'b', visible_related_properties: [], other: 1 });
  expect(moved).not.toHaveProperty('to_property_id');
});

it('offers the rollup functions that fit the target', () => {
  const count = (type?: string) => getRollupFunctionOptions(type ? property('T', type) : undefined).length;
  // Without a target all 22 functions are offered; a known type narrows them. A created time gets
  // two fewer than a date.
  expect([undefined, 'text', 'number', 'checkbox', 'date', 'created_time'].map(count)).toEqual([22, 9, 15, 13, 14, 12]);
});

it('offers for a formula what means the property, wherever it stands', () => {
  // Two properties share a name that also contains quotes, so writing the bare name could neither
  // be parsed nor tell them apart.
  const schema = [
    { ...property('Net', 'number'), property_id: 'net' },
    { ...property('Size "L"', 'number'), property_id: 'size' },
    { ...property('Size "L"', 'number'), property_id: 'size_2' },
  ];
  // Each snippet stands inside a call, where it has to work as one argument.
  const written = getFormulaPropertyChips(schema).map(({ snippet }) => `if(true, ${snippet}, 0)`);
  const values = { net: 120, size: 3, size_2: 5 };
  // The different values 3 and 5 prove that each snippet reaches its own property.
  expect(written.map((expression) => compileFormula(expression, schema, ON_DEVICE)(row('1', values)))).toEqual([
    120, 3, 5,
  ]);
});

// Only filled values that turn blank are counted. Of the first row, "120" is read as a number, the
// two phrases are lost, and the empty and missing values do not count, which gives 2. A choice
// loses nothing, since its texts can become options.
it.each<[string, PropertyValue[], string, number]>([
  ['text', ['120', 'about ninety', 'three hundred', '', undefined], 'number', 2],
  ['text', ['yes', 'no', 'maybe'], 'checkbox', 1],
  ['text', ['2026-05-01', 'soon'], 'date', 1],
  ['text', ['Ann', 'Ben'], 'relation', 2],
  ['text', ['a', 'b'], 'select', 0],
  ['number', [12, 0], 'checkbox', 0],
  ['number', [12], 'text', 0],
  // An empty tick is no value that somebody would miss.
  ['checkbox', [true, false], 'date', 1],
  ['multi_select', [['a'], []], 'number', 1],
])('counts what a column of the type %s with %j does not show as a %s', (from, values, to, count) => {
  const rows = values.map((value, index) => row(String(index), { A: value }));
  const config = { ...getDefaultPropertyConfig(to), had_other_type: true };
  expect(countUnreadable(property('A', from), property('A', to, config), rows)).toBe(count);
});
