import { expect, it } from 'vitest';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { property } from '../testing';
import { followRenames, hasRenames } from './rename';

const named = (id: string, name: string, type: string, config = {}): SchemaProperty => ({
  ...property(id, type, config),
  property_name: name,
});

const schema = [
  named('p1', 'Price', 'number'),
  named('p2', 'Unit Cost', 'number'),
  named('p3', 'Status', 'status'),
  named('p4', 'Done', 'checkbox'),
  named('p5', 'Label', 'formula', { expression: 'upper(Status)' }),
];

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
  expect(followRenames(schema, after)(expression)).toBe(expected);
});

it.each([
  ['if(Stage = "Done", 1, 0)', 'if(Stage = "Finished", 1, 0)'],
  ['"Stage" = "done" || "Done" = prop("Stage")', '"Stage" = "Finished" || "Finished" = prop("Stage")'],
  ['Stage != if(Paid, "Done", "Open")', 'Stage != if(Paid, "Finished", "Open")'],
  ['contains(Tags, "Done") + replace(Note, "Done", "x")', 'contains(Tags, "Finished") + replace(Note, "Done", "x")'],
  ['Note = "Done" && Open = "Done"', 'Note = "Done" && Open = "Done"'],
])('renaming an option turns %s into %s', (expression, expected) => {
  const choices = (name: string): SchemaProperty[] => {
    const options = [
      { id: 'o1', name },
      { id: 'o2', name: 'Open' },
    ];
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
  expect(followRenames(before, after)(expression)).toBe(expected);
});
