/*
 * Checks that a column can change its type and go back while the stored values of its rows stay
 * untouched. Each case puts a raw value into a row, gives the column the settings that a type
 * change leaves behind, and compares what is shown. The later groups take the ambiguous cases:
 * renamed options, texts that look like option ids, and dates. What decides there is how a text
 * came into the row: stored raw, read from a file or form, or typed through compileTextWriter.
 */
import { describe, expect, it } from 'vitest';
import type { PropertyType, PropertyValue } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { property, row } from '../testing';
import { getExportCellText } from '../transfer/exportTable';
import { compileTextReader, compileTextWriter } from './earlierValues';
import { compileValueReader } from './formValues';
import { toRichText } from './text';
import { joinTypedTexts } from './typedTexts';
import { getPropertyValue } from './values';

const HIGH = { id: 'option_high', name: 'High', color: 'red' };
const LOW = { id: 'option_low', name: 'Low', color: 'blue' };
const options = [HIGH, LOW, { id: 'status_done', name: 'Done', color: 'green' }];
const FILE = { id: 'f1', name: 'a.png', url: 'https://e.org/a.png' };
const ROME = { type: 'place', name: 'Rome', address: '', latitude: null, longitude: null, map_url: '' };

/** What a column shows of a value of another type that is neither a number nor a day nor an address. */
const OF_A_WORD: Partial<Record<PropertyType, PropertyValue>> = { number: '', checkbox: false, date: '', files: '' };

/** For each type a value as its editor stores it, its text, and the types that show something else of it. */
const VALUES: Array<[PropertyType, PropertyValue, string, typeof OF_A_WORD?]> = [
  ['text', 'Call Ben', 'Call Ben'],
  ['number', 12.5, '12.5', { number: 12.5, checkbox: true }],
  ['checkbox', true, 'true', { number: 1, checkbox: true }],
  ['select', 'option_high', 'High'],
  ['multi_select', [HIGH, LOW], 'High, Low', { select: 'High', status: 'High' }],
  ['status', 'status_done', 'Done'],
  ['date', { start: '2026-05-01' }, '2026-05-01', { date: '2026-05-01' }],
  ['people', [{ id: 'u1', name: 'Ada', email: 'ada@e.org' }], 'Ada'],
  ['files', [FILE], 'a.png', { files: 'a.png', url: FILE.url }],
  ['url', 'https://e.org', 'https://e.org', { files: 'https://e.org' }],
  ['email', 'bo@e.org', 'bo@e.org'],
  ['phone_number', '0171 55', '0171 55'],
  ['place', ROME, 'Rome'],
];

/** A column as its settings say once it has had another type. */
function column(type: PropertyType, known: object[] = options) {
  // The options lie where applyPropertyChange puts them: under options for a choice, under
  // kept_options for another type.
  const isChoice = ['select', 'status', 'multi_select'].includes(type);
  return property('p', type, { had_other_type: true, [isChoice ? 'options' : 'kept_options']: known });
}

function shown(type: PropertyType, stored: PropertyValue, known?: object[]): PropertyValue {
  const value = getPropertyValue(row('1', { p: stored }), column(type, known));
  // Numbers and booleans are compared as they are, so that 12.5 in a number column is told apart
  // from the text '12.5' in a text column.
  return typeof value === 'number' || typeof value === 'boolean' ? value : getExportCellText(value);
}

// Each of the 13 values meets each of the 13 types, its own included, which makes 169 pairs.
describe.each(VALUES)('a column of the type %s', (from, stored, text, exceptions) => {
  it.each(VALUES)('becomes one of the type %s and goes back', (to, edited, editedText, editedExceptions) => {
    // A type without an entry here shows the plain text. For 12.5 the entries give true as a
    // checkbox and '' as a date, while an email column falls through to '12.5'. The fallback has
    // to be ??, because '' and false are expected results.
    const expected = { ...OF_A_WORD, ...exceptions };
    expect(shown(to, stored)).toBe(expected[to] ?? text);
    // A value that nobody edits is the same again, and one that was edited meanwhile shows what it says.
    expect(shown(from, stored)).toBe(expected[from] ?? text);
    // Here the value was edited under the second type and is read under the first: a checkbox set
    // to true shows as 1 once the column is a number again.
    expect(shown(from, edited)).toBe({ ...OF_A_WORD, ...editedExceptions }[from] ?? editedText);
  });

  it('becomes one of texts, where just the typed words are kept', () => {
    const notes = column('text');
    const before = compileTextReader(notes)(stored);
    // Among the typed words are an option's name, an option's id and an id that no option has.
    // Each must come back literally, although the same string stored raw could be read as an
    // option.
    for (const typed of ['waiting for Ben', '', 'High', 'status_done', 'option_gone']) {
      const value = compileTextWriter(notes)(typed);
      const origin = { from: before, sent: [], stored };
      // The row still holds the value that the editing began with, so the typed text wins whole.
      const joined = joinTypedTexts({ p: value }, { p: origin }, { p: stored });
      expect(joined).toEqual({ p: value });
      expect(shown('text', joined.p)).toBe(typed);
    }
    // Both sides changed the same text, one at its end and one at its start. From 'Call Ben' come
    // 'Call Ben today' and 'Maybe Call Ben', and the joined text keeps both additions.
    const [ours, theirs] = [`${before} today`, `Maybe ${before}`];
    const both = joinTypedTexts({ p: ours }, { p: { from: before, sent: [], stored } }, { p: theirs });
    expect(both.p).toBe(`Maybe ${before} today`);
  });
});

describe('an option that got another name', () => {
  // High became "Highest" and Medium "High"; a third one is called like the id of the first.
  const highest = { id: 'a', name: 'Highest', color: 'red', earlier_names: ['High'] };
  const high = { id: 'b', name: 'High', color: 'blue', earlier_names: ['Medium'] };
  // The order is deliberate: the option now called High stands before the one that was called so
  // earlier, and the first is named like another's id. Taking the first match by present name
  // would give wrong answers for both 'High' and 'a'. A stored id goes before a name, and for a
  // stored name the earlier bearer goes before the present one.
  const known = [{ id: 'c', name: 'a', color: 'gray' }, high, highest];

  it.each<[string, PropertyValue, string]>([
    ['its id', 'a', 'Highest'],
    ['the id of the other one', 'b', 'High'],
    ['the name that it had', 'High', 'Highest'],
    ['that name from a file', toRichText('High'), 'Highest'],
    ['the earlier name of the other one', 'Medium', 'High'],
    ['itself as it was', { id: 'a', name: 'High', color: 'red' }, 'Highest'],
  ])('is shown in a row that holds %s', (_what, stored, name) => {
    expect(['select', 'status', 'text', 'email'].map((type) => shown(type, stored, known))).toEqual(
      Array(4).fill(name),
    );
    // A multi-select holds a list. flat() leaves the rich text as the array it is and wraps the
    // other values.
    expect(shown('multi_select', [stored].flat(), known)).toBe(name);
  });
});

it('a text that only looks like an id stays when its column becomes a choice', () => {
  expect(['select', 'status', 'multi_select'].map((type) => shown(type, 'status_ok'))).toEqual(
    Array(3).fill('status_ok'),
  );
});

it('a text from a file or a form stays as it is, also when an option had that name', () => {
  const known = [{ ...HIGH, name: 'Highest', earlier_names: ['High'] }];
  // Texts read this way must not be taken for earlier option names: 'High' stays 'High' and
  // doesn't turn into 'Highest', as a raw stored one would.
  const written = ['High', 'option_high', 'other'].map(compileValueReader(column('text', known), ON_DEVICE));
  expect(written.map((value) => shown('text', value, known))).toEqual(['High', 'option_high', 'other']);
});

it('a text that was typed where there were choices before is the choice of that name, and never an id', () => {
  // Two options lay claim to 'High': the first had the name earlier, the second has it now. A
  // typed text means the present one, the opposite of what holds for a raw stored name.
  const known = [{ ...HIGH, name: 'Highest', earlier_names: ['High'] }, { ...LOW, name: 'High' }, options[2] ?? {}];
  const typed = ['High', 'Highest', 'option_price', 'waiting, high'].map(compileTextWriter(column('text', known)));
  const as = (type: PropertyType) => typed.map((value) => shown(type, value, known));
  expect(as('select')).toEqual(['High', 'Highest', 'option_price', 'waiting, high']);
  // Only the multi-select takes the parts between commas separately, so 'high' finds the option
  // High whatever its case, and 'waiting' stays a text.
  expect(as('multi_select')).toEqual(['High', 'Highest', 'option_price', 'waiting, High']);
});

it('a text column shows nothing of an option that is gone', () => {
  // Stored raw, this counts as the id of a missing option. The same word typed through
  // compileTextWriter stays visible, as tested above.
  expect(shown('text', 'option_gone')).toBe('');
});

describe('a date whose column becomes another type', () => {
  const seen = { zone: 'Europe/Berlin', are_all: true };
  // 23:30 in UTC is 00:30 on the next day in Berlin, an hour ahead in early March. A wrong zone
  // therefore shows in the day as well as in the time.
  const early = '2026-03-09T23:30:00.000Z';
  const said = 'March 10, 2026 12:30:00 AM';
  const as = (
    type: PropertyType,
    stored: PropertyValue,
    date: object = { include_time: true },
    earlier_dates = seen,
  ) => {
    const config = { had_other_type: true, earlier_dates, kept_settings: { date } };
    const value = getPropertyValue(row('1', { p: stored }), property('p', type, config));
    // A list of several parts is returned as it is and so fails the comparison with a text. This
    // catches a multi-select that splits 'March 10, 2026' at its comma.
    return Array.isArray(value) && value.length > 1 ? value : getExportCellText(value);
  };

  it.each<[string, PropertyValue, string, object?]>([
    ['with its time', { start: early }, said],
    ['from a file', early, said],
    ['without a time', { start: '2026-05-01' }, 'May 1, 2026', {}],
    ['with a hidden time', { start: early }, 'March 10, 2026', {}],
    ['in UTC', { start: early }, 'March 9, 2026 11:30:00 PM', { include_time: true, timezone: 'UTC' }],
    ['with an end', { start: early, end: '2026-03-10' }, `${said} → March 10, 2026 12:00:00 AM`],
  ])('goes on saying what it said %s', (_what, stored, text, settings) => {
    for (const type of ['text', 'email', 'select', 'multi_select']) expect(as(type, stored, settings)).toBe(text);
    expect(as('number', stored, settings)).toBe('');
    // Back in a date column, the stored value shows as if the type had never changed.
    expect(as('date', stored, settings)).toBe(getExportCellText(stored));
  });

  it('leaves texts as they were typed, before it and after', () => {
    // With are_all false, a bare day counts as a typed text and isn't spelled out as 'May 1,
    // 2026'.
    expect(as('text', '2026-05-01', {}, { ...seen, are_all: false })).toBe('2026-05-01');
    const config = { had_other_type: true, earlier_dates: seen };
    // Here are_all is true, so it is the writer that must mark these texts as typed; stored raw,
    // the first would be shown as a date.
    for (const typed of ['2026-05-01', '12', 'May 2026'])
      expect(as('text', compileTextWriter(property('p', 'text', config))(typed))).toBe(typed);
  });
});
