/*
 * Checks that formulas keep their meaning when properties or options are renamed. Each case builds
 * the schemas before and after a change, gives both to compileNameFollower, and compares the
 * rewritten formula with the expected text. Properties and options are paired by id across the two
 * states, so the cases keep the ids whatever else they change. Texts that merely spell a name have
 * to come back as they were.
 */
import { expect, it } from 'vitest';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { property } from '../testing';
import { compileNameFollower, hasRenames } from './rename';

/**
 * The default database_id has to equal the key that followIn files its schemas under, since a
 * property's later state is looked up by it.
 */
const named = (id: string, name: string, type: string, config = {}, database_id = ''): SchemaProperty => ({
  ...property(id, type, config),
  property_name: name,
  database_id,
});

const followIn = (before: SchemaProperty[], after: SchemaProperty[], expression: string): string =>
  compileNameFollower(new Map([['', before]]), new Map([['', after]])).followInFormula(expression, '');

const schema = [
  named('p1', 'Price', 'number'),
  named('p2', 'Unit Cost', 'number'),
  named('p3', 'Status', 'status'),
  named('p4', 'Done', 'checkbox'),
  named('p5', 'Label', 'formula', { expression: 'upper(Status)' }),
];

// A quoted name follows only where evaluation reads it as a property: in if("Price" > 5, "Price",
// p1) the operand changes, the result text stays, and p1 still reaches its property by id. A new
// name that is no plain word needs prop() where the old one stood bare. Once Done is called Price,
// that name reaches p4, so the earlier Price has to be written p1.
it.each([
  ['Price', 'Net', 'Price * 2 + price', 'Net * 2 + Net'],
  ['Price', 'Net', '"Price" - prop("Price") + round("Price")', '"Net" - prop("Net") + round("Net")'],
  ['Price', 'Net', 'concat("Price", ": ", Price)', 'concat("Price", ": ", Net)'],
  ['Price', 'Net', 'if("Price" > 5, "Price", p1)', 'if("Net" > 5, "Price", p1)'],
  ['Price', 'Net', '"Unit Cost" < "Price"', '"Unit Cost" < "Net"'],
  ['Price', 'Größe "XL"', 'Price + "Price"', 'prop("Größe \\"XL\\"") + "Größe \\"XL\\""'],
  ['Unit Cost', 'Cost', 'Price - Unit  Cost', 'Price - Cost'],
  ['Status', 'Stage', '"Status" = "Done"', '"Stage" = "Done"'],
  ['Done', 'Paid', 'Status = "Done" && "Done"', 'Status = "Done" && "Paid"'],
  ['Done', 'Paid', '"Status" = "Done" || Label = "Done"', '"Status" = "Done" || Label = "Done"'],
  ['Done', 'Price', 'if(Done, Price, 0)', 'if(Price, p1, 0)'],
  ['Price', 'Net', 'Price * (', 'Price * ('],
])('renaming %s to %s turns %s into %s', (from, to, expression, expected) => {
  const after = schema.map((one) => (one.property_name === from ? { ...one, property_name: to } : one));
  expect(followIn(schema, after, expression)).toBe(expected);
});

// A new option name goes only into texts that are compared with, searched for in, or put in place
// of a value showing that option. Note has no options and length() does not pass Stage on, so the
// "Done" beside them stays; upper() and replace() do pass it on.
it.each([
  ['if(Stage = "Done", 1, 0)', 'if(Stage = "Finished", 1, 0)'],
  ['"Stage" = "done" || "Done" = prop("Stage")', '"Stage" = "Finished" || "Finished" = prop("Stage")'],
  ['Stage != if(Paid, "Done", "Open")', 'Stage != if(Paid, "Finished", "Open")'],
  ['contains(Tags, "Done") + replace(Note, "Done", "x")', 'contains(Tags, "Finished") + replace(Note, "Done", "x")'],
  ['Note = "Done" && Open = "Done"', 'Note = "Done" && Open = "Done"'],
  ['if(Paid, Stage, "Done") + if(Paid, "Done", "x")', 'if(Paid, Stage, "Finished") + if(Paid, "Done", "x")'],
  ['upper(Stage) = "DONE" || length(Stage) = "Done"', 'upper(Stage) = "Finished" || length(Stage) = "Done"'],
  ['replace(Stage, "Done", "Open") = "Done"', 'replace(Stage, "Finished", "Open") = "Finished"'],
])('renaming an option turns %s into %s', (expression, expected) => {
  const choices = (name: string): SchemaProperty[] => {
    const options = [
      { id: 'o1', name },
      { id: 'o2', name: 'Open' },
    ];
    // Open has an option with the same id o1 that keeps the name Done, so options must be told
    // apart by property as well as by id.
    return [
      named('s', 'Stage', 'status', { options }),
      named('t', 'Tags', 'multi_select', { options }),
      named('o', 'Open', 'select', { options: [{ id: 'o1', name: 'Done' }] }),
      named('n', 'Note', 'text'),
      named('p', 'Paid', 'checkbox'),
    ];
  };
  const [before, after] = [choices('Done'), choices('Finished')];
  expect([hasRenames(before, after), hasRenames(before, before)]).toEqual([true, false]);
  expect(followIn(before, after, expression)).toBe(expected);
});

it('names an option by its present name once another one takes the earlier name, or its column loses its options', () => {
  const state = (type: string, open: string) => {
    const options = [
      { id: 'a', name: 'Posted', earlier_names: ['Sent'] },
      { id: 'b', name: open },
    ];
    return [named('s', 'Stage', type, type === 'text' ? { kept_options: options } : { options })];
  };
  const before = state('select', 'Open');
  // Both later states count as renames: in the first, option b takes the name Sent; in the second,
  // the property stops being a choice. The text "sent" means option a by its earlier name and
  // becomes "Posted". The replace below is case-sensitive, so the "Sent" in contains is expected
  // to stay.
  for (const after of [state('select', 'Sent'), state('text', 'Open')]) {
    expect(hasRenames(before, after)).toBe(true);
    const expression = 'if(Stage = "sent", Stage = "posted", contains(Stage, "Sent"))';
    expect(followIn(before, after, expression)).toBe(expression.replace('"sent"', '"Posted"'));
  }
});

it('follows an option wherever rollups and other formulas show it', () => {
  const rollup = (relation: string, shown: string, show = 'show_unique') => ({
    relation_property_id: relation,
    rollup_property_id: shown,
    function: show,
  });
  // Label hands State on through if(), so texts beside it follow too. Loop reads itself, and the
  // search for its options has to end with none.
  const bills = (name: string) => [
    named('state', 'State', 'select', { options: [{ id: 'o1', name }] }, 'bills'),
    named('label', 'Label', 'formula', { expression: 'if(State = "", "none", State)' }, 'bills'),
    named('loop', 'Loop', 'formula', { expression: 'Loop' }, 'bills'),
  ];
  // States shows Label and through it State. Count and Owes do not show the option itself, so
  // texts compared with them stay.
  const customers = [
    named('bills', 'Bills', 'relation', { database_id: 'bills' }, 'customers'),
    named('states', 'States', 'rollup', rollup('bills', 'label'), 'customers'),
    named('count', 'Count', 'rollup', rollup('bills', 'state', 'count_all'), 'customers'),
    named('owes', 'Owes', 'formula', { expression: 'contains(States, "Sent")' }, 'customers'),
  ];
  const regions = [
    named('customers', 'Customers', 'relation', { database_id: 'customers' }, 'regions'),
    named('all', 'All', 'rollup', rollup('customers', 'states', 'show_original'), 'regions'),
  ];
  const schemasWith = (name: string) =>
    new Map([
      ['bills', bills(name)],
      ['customers', customers],
      ['regions', regions],
    ]);
  const { followInFormula, followOption } = compileNameFollower(schemasWith('Sent'), schemasWith('Posted'));
  const follow = (expression: string, database: string) => followInFormula(expression, database);
  expect(follow('if(contains(States, "Sent"), "Sent", Count = "Sent")', 'customers')).toBe(
    'if(contains(States, "Posted"), "Sent", Count = "Sent")',
  );
  expect(follow('contains(All, "sent") || Owes = "Sent"', 'regions')).toBe('contains(All, "Posted") || Owes = "Sent"');
  expect(follow('Label != "Sent" && Loop != "Sent"', 'bills')).toBe('Label != "Posted" && Loop != "Sent"');
  // The chain runs from All over States and Label to State, across three databases; for the other
  // properties followOption gives undefined.
  const renamed = [...bills('Sent'), ...customers, ...regions].filter((one) => followOption('Sent', one) === 'Posted');
  expect(renamed.map(({ property_id }) => property_id)).toEqual(['state', 'label', 'states', 'all']);
});
