/*
 * Checks which properties a view shows, how the property list is searched, reordered, copied and
 * cleaned up, how sorts are put in order, and how rows are selected. Most tests share one schema
 * whose title stands in the middle, so that rules about the title can be told apart from rules
 * about the first place. The selection tests run on grouped rows, because a range has to follow
 * the order on screen across groups.
 */
import { describe, expect, it } from 'vitest';
import type { SortEntry } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { groupRows } from '../query/group';
import { property, row } from '../testing';
import { getNewRowFocus, getRowRangeIds, getRowSelectionState, getRowSelector } from './selection';
import {
  addVisibleProperty,
  buildDuplicatePropertyDraft,
  filterPropertiesByQuery,
  getAdjacentPropertyId,
  getUniquePropertyName,
  getVisiblePropertyIds,
  removePropertyValues,
  reorderProperties,
  setPrimarySort,
  toggleToolbarPanel,
} from './visibility';

const schema = [property('a', 'text'), property('name', 'title'), property('b', 'number')];

describe('visible properties', () => {
  // The id 'gone' is not in the schema, so it must vanish from the result, and adding it again
  // must change nothing.
  const view = { visible_properties: ['b', 'gone'] };

  it('follow the schema’s order and always include the title', () => {
    expect(getVisiblePropertyIds(schema, {})).toEqual(['a', 'name', 'b']);
    expect(getVisiblePropertyIds(schema, view)).toEqual(['name', 'b']);
    expect(addVisibleProperty(schema, view, 'gone')).toEqual(['name', 'b']);
  });
});

describe('the list of properties', () => {
  it('keeps a leading title first, whichever column is dropped on the other', () => {
    const titled = [property('name', 'title'), property('a', 'text'), property('b', 'number')];
    const order = (moved: string, target: string) =>
      reorderProperties(titled, moved, target).map(({ property_id }) => property_id);
    // Dropped on the title, b lands right behind it.
    expect(order('b', 'name')).toEqual(['name', 'b', 'a']);
    expect(order('name', 'b')).toEqual(['name', 'a', 'b']);
  });

  it('is searched, reordered and walked', () => {
    // The query matches the type, not the name, and its spaces and capitals do not matter.
    expect(filterPropertiesByQuery(schema, ' NUMB ').map(({ property_id }) => property_id)).toEqual(['b']);
    const moved = reorderProperties(schema, 'b', 'a');
    expect(moved.map(({ property_id, property_position }) => [property_id, property_position])).toEqual([
      ['b', 0],
      ['a', 1],
      ['name', 2],
    ]);
    // The check is for the same array, not an equal one, so a caller can tell that nothing moved.
    expect(reorderProperties(schema, 'b', 'gone')).toBe(schema);
    expect([getAdjacentPropertyId(schema, 'a', 'up'), getAdjacentPropertyId(schema, 'a', 'down')]).toEqual([
      undefined,
      'name',
    ]);
  });

  it('gives copies names of their own, and takes a deleted property’s values away', () => {
    const taken = [property('a copy', 'text'), property('a copy 2', 'text')];
    expect(getUniquePropertyName('a copy', taken)).toBe('a copy 3');
    expect(buildDuplicatePropertyDraft(property('a', 'select', { options: [] }), taken.slice(0, 1))).toEqual({
      name: 'a copy 2',
      type: 'select',
      config: { options: [] },
    });
    // The brackets matter: a computed key makes __proto__ a property of the object's own, while a
    // plain key in a literal would set the prototype.
    const rows = [row('1', { a: 5, ['__proto__']: 5 })];
    expect(removePropertyValues(rows, '__proto__')[0]?.properties).toEqual({ a: 5 });
  });

  it('sorts by one property first', () => {
    const sort = (id: string, index: number): SortEntry => ({
      id: `s-${id}`,
      property_id: id,
      property: id,
      direction: 'asc',
      order_index: index,
    });
    // The sort by b moves up and turns to 'desc', while a keeps its direction and is renumbered to
    // 1.
    const sorts = setPrimarySort([sort('a', 0), sort('b', 1)], 'b', 'desc');
    expect(sorts).toEqual([{ ...sort('b', 0), direction: 'desc' }, sort('a', 1)]);
    // A direction other than 'desc' becomes 'asc', and passing makeId keeps the new id
    // predictable.
    expect(setPrimarySort([], 'c', 'odd', () => 'new')).toEqual([{ ...sort('c', 0), id: 'new' }]);
    expect(toggleToolbarPanel('sort', 'sort')).toBeNull();
  });
});

describe('row selection', () => {
  const grouped = [row('1', { a: 'x' }), row('2', { a: 'x' }), row('3', { a: 'y' }), row('4', { a: 'y' })];
  const rows = groupRows(grouped, [{ property_id: 'a' }], schema, ON_DEVICE);

  // An id that is selected but not among these rows counts for nothing: '1' and 'elsewhere' make
  // one of four, and 'elsewhere' alone leaves the box neither checked nor indeterminate.
  it.each([
    [['1', 'elsewhere'], { checked: false, indeterminate: true, selectedVisibleCount: 1, selectableRowCount: 4 }],
    [['elsewhere'], { checked: false, indeterminate: false }],
    [['1', '2', '3', '4'], { checked: true, indeterminate: false }],
  ])('of %j is %j', (selected, state) => {
    expect(getRowSelectionState(new Set(selected), rows)).toMatchObject(state);
  });

  it('reaches from one row to another, across groups and either way', () => {
    // The ids come in the order of the rows even though the range starts at its lower end.
    expect(getRowRangeIds(rows, '4', '2')).toEqual(['2', '3', '4']);
    expect(getRowRangeIds(rows, '4', 'gone')).toEqual([]);
  });

  it('leads to the title of a new row', () => {
    expect(getNewRowFocus('r', schema)).toEqual({ rowId: 'r', propertyId: 'name' });
    // A quote in the id has to be escaped, or it would end the attribute value early.
    expect(getRowSelector('r"1')).toBe(String.raw`[data-row-id="r\"1"]`);
  });
});
