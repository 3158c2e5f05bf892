/*
 * Supplies the engine benchmarks with a fixed schema and as many generated rows as asked for. A
 * small number generator with a fixed start drives the values, so two runs measure the same data.
 * The order of its calls is part of the result: a call added or moved changes the values that
 * follow.
 */
import type { DatabaseRow, SchemaProperty } from '../src/shared/databaseTypes';

const options = ['Not started', 'In progress', 'Blocked', 'Review', 'Done'].map((name, index) => ({
  id: `option_${index}`,
  name,
  color: 'gray',
}));
const people = ['Ada', 'Grace', 'Alan', 'Edsger'].map((name, index) => ({ id: `user_${index}`, name }));

/** A schema of twelve properties, one of each type that people filter, sort and group by most. */
export const schema: SchemaProperty[] = (
  [
    ['title', 'title', {}],
    ['notes', 'text', {}],
    ['amount', 'number', { format: 'number_with_commas', precision: 2 }],
    ['done', 'checkbox', {}],
    ['status', 'status', { options }],
    ['priority', 'select', { options }],
    ['tags', 'multi_select', { options }],
    ['due', 'date', {}],
    ['meeting', 'date', { include_time: true }],
    ['owner', 'people', {}],
    ['site', 'url', {}],
    ['number', 'unique_id', { prefix: 'TASK-' }],
  ] as const
).map(([name, type, config], position) => ({
  database_id: 'database',
  property_id: name,
  property_name: name,
  property_type: type,
  property_config: { ...config },
  property_position: position,
}));

/** Rows with values in the forms that the product stores, the same at every call; some values are missing. */
export function makeRows(count: number): DatabaseRow[] {
  let seed = 42;
  const random = (below: number) => {
    // The product stays below 2 to the power of 53, so it is exact. The first call turns 42 into
    // 2,027,382, and with a count of 100,000 the first title is "Task 27382 of the plan".
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const firstDay = Date.UTC(2023, 0, 1);
  return Array.from({ length: count }, (_, index) => {
    const title = `Task ${random(count)} of the plan`;
    // Whole days from 1 January 2023, at most 999 later, which is 26 September 2025.
    const day = new Date(firstDay + random(1_000) * 86_400_000).toISOString();
    // Several values mix forms on purpose of variety: status is a whole option but priority only
    // an id, tags hold one of each and may name the same option twice, and due alternates between
    // an object and a bare date.
    const properties: DatabaseRow['properties'] = {
      title: [{ type: 'text', text: { content: title }, plain_text: title }],
      notes: `Note ${random(5_000)}`,
      amount: random(1_000_000) / 100,
      done: random(2) === 1,
      status: options[random(5)],
      priority: options[random(5)]?.id,
      tags: [options[random(5)], options[random(5)]?.id],
      due: index % 2 === 0 ? { start: day } : day.slice(0, 10),
      meeting: { start: new Date(firstDay + random(86_400_000) * 1_000).toISOString() },
      owner: [people[random(4)]],
      site: `https://example.org/${random(1_000)}`,
      number: { type: 'unique_id', prefix: 'TASK-', number: index + 1, display: `TASK-${index + 1}` },
    };
    // Only 0 to 3 of the 20 possible numbers hit a name, so about one row in five lacks one of
    // these four properties.
    const missing = ['notes', 'status', 'due', 'amount'][random(20)];
    if (missing) delete properties[missing];
    return {
      id: `row-${index}`,
      type: 'database_row',
      database_id: 'database',
      parent_id: 'database',
      properties,
      created_at: day,
      updated_at: day,
      created_by: 'user_0',
      last_edited_by: 'user_0',
    };
  });
}
