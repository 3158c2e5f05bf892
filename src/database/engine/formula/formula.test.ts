/*
 * Runs formula texts through the whole path from tokens to tree to value, and checks both the
 * results and the wording of the errors. Most cases go through one helper that compiles an
 * expression against a shared schema and clock, then reads either a filled row or one without
 * values. The others call the tokenizer, the parser, the evaluator over plain operands, the
 * conversion of stored values or the fault finder directly. The expected values depend on the
 * shared row and clock, so a change to either can shift results in several groups.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { DatabaseRow, FormulaValue, SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { normalizeSchemaProperty } from '../values/schema';
import { compileFormula, evaluate, evaluateExpression } from './evaluate';
import { findFormulaFault } from './faults';
import { FORMULA_FUNCTIONS } from './functions';
import { normalizePropertyValue } from './operands';
import { parse } from './parse';
import { tokenize } from './tokenize';

const property = (property_id: string, property_name: string, property_type: string, property_config = {}) =>
  normalizeSchemaProperty({ property_id, property_name, property_type, property_config });

/**
 * "Done" is the present name of one option and an earlier name of the other. The present name has
 * to win, or `Status = "done"` would compare with Open and fail for the filled row.
 */
const options = [
  { id: 'o_done', name: 'Done', color: 'green', earlier_names: ['Finished'] },
  { id: 'o_open', name: 'Open', color: 'gray', earlier_names: ['New', 'Done'] },
];
/**
 * Properties named `constructor` and `__proto__` show that names are looked up among the schema's
 * own entries and never reach what plain objects inherit. Launch has a fixed time zone while Due
 * Date has none, so the two can be told apart when the zone changes.
 */
const schema: SchemaProperty[] = [
  property('title', 'Name', 'title'),
  property('price', 'Price', 'number'),
  property('qty', 'Qty', 'number'),
  property('due', 'Due Date', 'date'),
  property('utc', 'Launch', 'date', { timezone: 'UTC' }),
  property('state', 'Status', 'status', { options }),
  property('tags', 'Tags', 'multi_select', { options: [{ id: 't1', name: 'Urgent', earlier_names: ['Hot'] }] }),
  property('paid', 'Paid', 'checkbox'),
  property('note', 'Note', 'rich_text'),
  property('odd', 'constructor', 'text'),
  property('__proto__', 'Proto', 'text'),
];
/**
 * The stored shapes differ on purpose: a number in an object, a number as text, an option by its
 * id, and a tag "Home" that no option lists. Paid is left out and must read as unchecked.
 * `__proto__` comes from JSON.parse because writing it in the literal would set the prototype
 * instead of adding a property.
 */
const row: DatabaseRow = {
  id: 'r1',
  created_at: '2024-04-30T10:00:00.000Z',
  properties: {
    title: [{ type: 'text', text: { content: 'Desk' }, plain_text: 'Desk' }],
    price: { number: 12.5 },
    qty: '4',
    due: '2024-05-10',
    utc: { start: '2024-05-10T00:00:00.000Z' },
    state: 'o_done',
    tags: ['t1', 'Home'],
    note: [{ type: 'text', text: { content: 'Big' }, plain_text: 'Big' }],
    odd: 'odd one',
    ...JSON.parse('{"__proto__": "proto one"}'),
  },
};
const empty: DatabaseRow = { id: 'r2', properties: {} };
/**
 * Months count from 0, so this is 10 May 2024 at 15:30, the day of Due Date. That makes both `Due
 * Date = today()` and `Due Date < now()` true.
 */
const time = { ...ON_DEVICE, now: new Date(2024, 4, 10, 15, 30) };
/**
 * Compiles afresh on each call, so mistakes in the text and mistakes in a row's values both
 * surface here. Tests that expect an error must therefore wrap the call in a function.
 */
const run = (expression: string, of = row): FormulaValue => compileFormula(expression, schema, time)(of);

// A time zone left stubbed would shift the local dates of whatever test runs next.
afterEach(() => vi.unstubAllEnvs());

describe('the language', () => {
  it('reads numbers, quoted texts, names and operators with their places', () => {
    // `1.2.3` becomes a single number token with the value 1.2, and a text whose closing quote is
    // missing runs to the end. Reading is lenient here; the fault finder is what reports such a
    // number.
    expect(tokenize(String.raw`Price>=1.2.3 "a\"b" concat ('x`).map(({ type, value }) => [type, value])).toEqual([
      ['IDENTIFIER', 'Price'],
      ['GREATER_EQUAL', '>='],
      ['NUMBER', 1.2],
      ['STRING', 'a"b'],
      ['IDENTIFIER', 'concat'],
      ['LPAREN', '('],
      ['STRING', 'x'],
    ]);
    expect(tokenize('a + b')[2]).toMatchObject({ at: 4, end: 5 });
  });

  it('groups by precedence, and equal operators to the left', () => {
    expect(parse(tokenize('2 * (3 + 4)'))).toMatchObject({
      type: 'BinaryExpression',
      operator: '*',
      left: { type: 'Literal', value: 2 },
      right: { operator: '+', left: { value: 3 }, right: { value: 4 } },
    });
    // `2 ^ 3 ^ 2` is (2 ^ 3) ^ 2 = 64, not 2 ^ 9, and the minus sign binds tighter than the power,
    // so `-2 ^ 2` is 4. In the last case the left side of `||` is true, so the division by zero is
    // never run.
    const results: Array<[string, FormulaValue]> = [
      ['1 + 2 * 3 ^ 2', 19],
      ['2 ^ 3 ^ 2', 64],
      ['10 - 4 - 3', 3],
      ['-2 ^ 2', 4],
      ['1 + 1 = 2 && !(2 > 3) || 1 / 0 = 1', true],
    ];
    // The expression doubles as the failure message, since a loop would otherwise not tell which
    // case broke.
    for (const [expression, result] of results) expect(run(expression), expression).toBe(result);
  });

  it.each([
    ['', 'Unexpected end of expression'],
    ['Price * ', 'Unexpected end of expression (at character 8)'],
    ['(1 2)', "Expected ')' (at character 4)"],
    ['abs(1 2)', "Expected ')' after function arguments (at character 7)"],
    ['1 + )', 'Unexpected token: RPAREN (at character 5)'],
    ['Price & 1', 'Unexpected character: & (at character 7)'],
    ['Preço', 'Unexpected character: ç. Write a name with such letters as prop("name") (at character 4)'],
    ['1 + total(2)', 'Unknown function: total (at character 5)'],
    ['constructor(1)', 'Unknown function: constructor (at character 1)'],
    ['year(1, 2)', 'year is written year(date) (at character 1)'],
    ['prop("Prise")', 'There is no property called "Prise" (at character 6)'],
    ['Name * 2', '"Desk" is not a number (at character 6)'],
    ['Price / (Qty - 4)', 'Division by zero (at character 7)'],
    ['dateadd(now(), 1, "moon")', '"moon" is not a unit of time'],
    [`${'('.repeat(5000)}1`, 'The formula is nested too deeply'],
    [`1${' + 1'.repeat(20_000)}`, 'The formula is nested too deeply'],
  ])('names the mistake in %.40s', (expression, sentence) => {
    // Places in the messages count from 1, while tokens count from 0. Some of these fail while
    // compiling, others only with the row: Qty is 4, so `Qty - 4` gives the zero divisor.
    expect(() => run(expression)).toThrow(sentence);
  });

  it('refuses to build a huge text, also as a step toward a small result', () => {
    // Each pass turns every "a" into 300 of them: 1, 300, 90,000. A third pass would reach
    // 27,000,000, and doubling gives 180,000; both must be refused although the final length is
    // only a number.
    const grow = (text: string) => `replace(${text}, "a", "${'a'.repeat(300)}")`;
    const long = grow(grow('"a"'));
    expect(run(`length(${long})`)).toBe(90_000);
    for (const huge of [grow(long), `concat(${long}, ${long})`, `${long} + ${long}`]) {
      expect(() => run(`length(${huge})`)).toThrow('The text is too long');
    }
  });
});

describe('properties in formulas', () => {
  it.each<[string, FormulaValue]>([
    ['Price * Qty', 50],
    ['price * qty', 50],
    ['"Price" * "Qty"', 50],
    ['prop("Price") * prop("qty")', 50],
    ['year("Due Date")', 2024],
    ['Due Date = "2024-05-10"', true],
    ['"Name" + ": " + "Note"', 'Desk: Big'],
    ['"Price"', 'Price'],
    ['if(Paid, "Paid", "Open")', 'Open'],
    ['Missing', null],
    ['prop("constructor")', 'odd one'],
    ['constructor', 'odd one'],
    ['__proto__ + Proto', 'proto oneproto one'],
    ['toString', null],
  ])('%s', (expression, result) => {
    // A quoted name reads as the property where text makes no sense, as in a product, but stays
    // text when it stands alone or is a branch of `if`. An unknown bare name gives null, whereas
    // `prop` with an unknown name throws.
    expect(run(expression)).toEqual(result);
  });

  it('compares and combines values of every kind', () => {
    const results: Array<[string, FormulaValue]> = [
      ['Status = "done"', true],
      ['"Status" = "Done"', true],
      ['"Done" = Status && Status != "Open"', true],
      ['Tags = "urgent"', true],
      ['contains(Tags, "home") && !contains(Tags, "hom")', true],
      ['Status = "finished" && "Status" = "Finished" && "Finished" = prop("Status")', true],
      ['Tags = "Hot" && contains(Tags, "hot")', true],
      ['Status = "New" || Note = "Finished" || contains(Status, "Fin")', false],
      ['length(Tags)', 2],
      ['"Tags: " + Tags', 'Tags: Urgent, Home'],
      ['Paid = false && !(Paid = TRUE)', true],
      ['Price > "Qty"', true],
      ['"Price" > "Qty" && "Qty" < "Price"', true],
      ['0.1 + 0.2 = 0.3', true],
      ['Due Date = today()', true],
      ['Launch = today()', true],
      ['Due Date < now()', true],
    ];
    // Earlier option names count only for a whole option of a choice property: "New" means Open,
    // which this row lacks, Note is plain text, and "Fin" is just part of a name. `"Price" >
    // "Qty"` compares 12.5 with 4, because both names belong to number properties.
    for (const [expression, result] of results) expect(run(expression), expression).toEqual(result);
  });

  it('takes an empty cell for 0, no text and unchecked, and for no date', () => {
    const results: Array<[string, FormulaValue]> = [
      ['Price * 2 + 1', 1],
      ['Price = 0 && Status = "" && Paid = false', true],
      ['empty(Price) && empty(Tags) && empty(Due Date) && empty(Note)', true],
      ['Due Date < today() || Due Date > today()', false],
      ['Due Date < "2026-03-01" || "2026-03-01" >= Due Date || Due Date = "2026-03-01"', false],
      ['Due Date != "2026-03-01" && Note < "a"', true],
      ['"Due Date" < "Launch" || Launch > "Due Date" || prop("Due Date") < "Launch" || "Qty" < "Price"', false],
      ['"Price" = "Qty"', true],
      ['Name + Note', null],
      ['"Due: " + Due Date', 'Due: '],
      ['max(Price, Qty)', null],
      ['year(Due Date)', null],
      ['count(Price, Tags)', 0],
      ['today() - Due Date', null],
      ['Due Date - today()', null],
      ['Due Date + 5', null],
      ['Due Date - Qty', null],
      ['Due Date - if(Paid, 1, 2)', null],
      ['(Due Date + 1) - Launch', null],
      ['today() - Qty = today()', true],
    ];
    // A missing number acts as 0, so `today() - Qty` is still today. A missing date makes sums and
    // differences null, even when it sits inside `(Due Date + 1)`, but joining it to text just
    // adds nothing.
    for (const [expression, result] of results) expect(run(expression, empty), expression).toEqual(result);
  });
});

describe('functions', () => {
  it.each<[string, FormulaValue]>([
    ['abs(-3) + ceil(1.2) + floor(1.8)', 6],
    ['ceil(0.1 * 3 * 10)', 3],
    ['round(2.5) + round(-2.5)', 0],
    ['round(1.005, 2)', 1.01],
    ['-7 % 3', 2],
    ['MAX(1, Price, "3")', 12.5],
    ['sum(Price, Qty, 1) / average(2, 4)', 17.5 / 3],
    ['upper(Name) + lower("ABC") + trim("  x ")', 'DESKabcx'],
    ['concat(Name, " ", Qty)', 'Desk 4'],
    ['substring("abcdef", 1, 3) + substring("abc", 2)', 'bcc'],
    ['substring("a👍b", 1, 2) + length("👍")', '👍1'],
    ['replace("a-b-c", "-", "$&")', 'a$&b$&c'],
    ['contains("Hello", "HELL")', true],
    ['if(Price > 10, "high")', 'high'],
    ['if(false_property, 1 / 0, 2)', 2],
    ['and(1, Price) && or(0, "", Qty) && not(Paid)', true],
    ['format(1234567.891)', '1,234,567.891'],
    ['tostring(0.1 + 0.2)', '0.3'],
    ['tonumber("12.50") + 1', 13.5],
    ['tonumber("n/a")', null],
    ['format(Due Date)', 'May 10, 2024'],
    ['datediff("2024-01-31", "2024-02-29", "months")', 1],
    ['datediff("2024-05-10", "2024-03-01", "days")', -70],
    ['datediff("2020-02-29", "2024-02-28", "Y")', 3],
    ['day(dateadd("2024-01-31", 1, "month"))', 29],
    ['todate("2024-05-12") - Due Date', 2],
    ['tostring(Due Date + 1)', 'May 11, 2024'],
    ['month(todate("2024-12-31"))', 12],
  ])('%s', (expression, result) => {
    // For `-7 % 3` the plain remainder is -1; its sign differs from the divisor's, so 3 is added
    // to give 2. Halves round alike on both sides of zero, where Math.round would give 3 and -2.
    // An emoji counts as one character, and `$&` is inserted as it stands.
    expect(run(expression)).toEqual(result);
  });

  it.each(['UTC', 'America/New_York', 'Pacific/Auckland'])('keeps days whole across clock changes in %s', (zone) => {
    vi.stubEnv('TZ', zone);
    // In New York the clocks change on 10 March and 3 November 2024, so each span holds a day of
    // 23 or 25 hours. Counting elapsed hours would miss the expected 2 + 2.
    const days = 'datediff("2024-03-09", "2024-03-11", "days") + (todate("2024-11-04") - todate("2024-11-02"))';
    expect(run(days)).toBe(4);
    const today = { ...ON_DEVICE, now: new Date(2024, 4, 10, 23, 30) };
    expect(compileFormula('Due Date = today() && Launch = today() && day(Launch) = 10', schema, today)(row)).toBe(true);
  });

  it('takes the day of the caller when the zone is given', () => {
    // 3 a.m. in UTC is still the evening before, five hours west of it.
    const west = { zone: 300, now: new Date('2024-05-11T03:00:00Z') } as const;
    // `0 * day(now())` adds nothing to the result but makes `now()` run under the given zone as
    // well.
    expect(compileFormula('day(today()) + 0 * day(now())', schema, west)(row)).toBe(10);
    expect(compileFormula('Launch = today()', schema, west)(row)).toBe(true);
  });

  it('lists the catalog', () => {
    // The count is fixed, so adding or removing a function means changing it here too.
    expect(Object.keys(FORMULA_FUNCTIONS)).toHaveLength(32);
    expect(FORMULA_FUNCTIONS.substring?.args).toEqual(['text', 'start', 'end?']);
  });
});

describe('a row’s context', () => {
  it('evaluates over given operands, whatever their names', () => {
    const operands = [
      ['Price', 18],
      ['Qty', 3],
      ['constructor', 'abc'],
      ['Due Date', '2024-05-10'],
      ['__proto__', 'proto one'],
    ];
    // Object.fromEntries makes `__proto__` an own key, so it is listed among the names like the
    // others.
    const context = { properties: Object.fromEntries(operands) };
    expect(evaluateExpression('price * "Qty" + length(constructor)', context, ON_DEVICE)).toBe(57);
    expect(evaluateExpression('Due Date = "2024-05-10" && __proto__ = "proto one"', context, ON_DEVICE)).toBe(true);
    expect(evaluateExpression('"Price"', { properties: { Price: 5 } }, ON_DEVICE)).toBe('Price');
    // Only own keys become names, so the inherited `valueOf` gives null instead of a function.
    expect(evaluate({ type: 'PropertyReference', name: 'valueOf' }, { properties: {} }, ON_DEVICE)).toBeNull();
    expect(() => evaluateExpression('', context, ON_DEVICE)).toThrow(
      'Expression evaluation failed: Unexpected end of expression',
    );
  });

  it.each([
    [[{ plain_text: 'a' }, { text: { content: 'b' } }], 'title', 'ab'],
    ['12.5', 'number', 12.5],
    ['12.5kg', 'number', null],
    [{ name: 'Ada', email: 'a@b.c' }, 'people', []],
    [[{ email: 'a@b.c' }], 'people', ['a@b.c']],
    ['Done', 'select', null],
    [{ start: '2024-05-01T10:00:00Z' }, 'date', new Date('2024-05-01T10:00:00Z')],
    [' x@y.z ', 'email', 'x@y.z'],
    [undefined, 'checkbox', null],
  ])('turns a stored %j of type %s into an operand', (value, type, operand) => {
    // A number must be the whole text, so "12.5kg" gives null. A person outside a list yields an
    // empty list, and an unset checkbox stays null rather than false.
    expect(normalizePropertyValue(value, type, ON_DEVICE)).toEqual(operand);
  });
});

it.each([
  ['Price * 1,19', '",19" was not understood. Write decimals with a point, as in 1.5.'],
  ['Price x Qty', '"x Qty" was not understood.'],
  ['Price * 1.000.000', '"1.000.000" is not a number. Write it as 1234.5.'],
  ['Prise * Qty', 'There is no property called "Prise".'],
  ['Price * (Qty', "Expected ')' (at character 13)."],
  ['sums(Price)', 'Unknown function: sums (at character 1).'],
  ['if(Qty > 1.5 && TRUE, "Price", Due Date)', ''],
])('says of %s what it does not understand', (expression, fault) => {
  const schema = [property('p', 'Price', 'number'), property('q', 'Qty', 'number'), property('d', 'Due Date', 'date')];
  // An empty fault means all was understood. In `Price * 1,19` parsing stops at the comma, and a
  // digit after it brings the hint about decimals.
  expect(findFormulaFault(expression, schema)).toBe(fault);
});
