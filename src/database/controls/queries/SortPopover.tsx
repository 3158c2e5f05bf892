/*
 * Edits the sort list of a view, with a property and a direction for each entry. The stored list
 * passes through inOrder before it is shown, and each changed list passes through it again on its
 * way to onSortsChange. Adding, changing, moving and removing all go through one listChanges
 * helper, while clearing sends an empty list by the same route. QueryPanel draws the frame around
 * the entries.
 */
import type { SchemaProperty, SortEntry } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { listChanges } from '../../engine/values/listChanges';
import { EntryTools, QueryPanel } from './QueryPanel';
import styles from './queries.module.css';
import { inOrder, propertiesFor } from './queryEntries';

interface SortPopoverProps {
  anchor: () => HTMLElement | null;
  properties: readonly SchemaProperty[];
  sorts: readonly SortEntry[];
  /** Gets the whole list after each change. */
  onSortsChange: (sorts: SortEntry[]) => unknown;
  onClose: () => void;
}

/** By what a view sorts its rows: the first entry decides, the next one among rows that are equal by it. */
export function SortPopover({ anchor, properties, sorts: stored, onSortsChange, onClose }: SortPopoverProps) {
  // The indexes used below refer to this list and not to the stored one, so list must be built
  // from sorts. Otherwise a move or removal could hit the wrong entry.
  const sorts = inOrder(stored);
  const change = (next: SortEntry[]) => void onSortsChange(inOrder(next));
  const list = listChanges(sorts, change);
  // Draws on all properties, whereas grouping leaves some kinds out. Undefined when none is left,
  // which disables the add button.
  const [free] = propertiesFor(null, sorts, properties);
  const add = () => {
    if (!free) return;
    const { property_id } = free;
    // The property id is written under two keys, and the select below changes both together so
    // that they stay the same. The order_index is the current length: with two sorts present, the
    // new one gets 2.
    list.add({ id: generateUuid(), property_id, property: property_id, direction: 'asc', order_index: sorts.length });
  };
  const count = sorts.length;

  return (
    <QueryPanel
      title="Sort"
      anchor={anchor}
      closeText="Close sort menu"
      clear={{ text: 'Clear all', title: 'Clear all sorts', run: () => change([]) }}
      add={{ text: 'Add sort', isPossible: free !== undefined, run: add }}
      nothing={['No sorts applied to this view', 'Add a sort to order your data']}
      note={count > 0 ? `${count} sort${count > 1 ? 's' : ''} applied` : undefined}
      onClose={onClose}
    >
      {sorts.map((sort, index) => {
        // Undefined for a deleted property. The select then gets an extra option with the stored
        // id; without it no option would match the value, and the select could not show the
        // entry's real state.
        const property = properties.find(({ property_id }) => property_id === sort.property_id);
        const name = property?.property_name || 'property';
        return (
          <div key={sort.id} data-entry className={styles.entry}>
            <select
              className={styles.property}
              aria-label={`Sort property for ${name}`}
              value={sort.property_id}
              onChange={({ target }) => list.change(index, { property_id: target.value, property: target.value })}
            >
              {!property && <option value={sort.property_id}>Deleted property</option>}
              {propertiesFor(sort, sorts, properties).map(({ property_id, property_name }) => (
                <option key={property_id} value={property_id}>
                  {property_name}
                </option>
              ))}
            </select>
            <select
              aria-label={`Sort direction for ${name}`}
              value={sort.direction === 'desc' ? 'desc' : 'asc'}
              onChange={({ target }) => list.change(index, { direction: target.value === 'desc' ? 'desc' : 'asc' })}
            >
              <option value="asc">Ascending</option>
              <option value="desc">Descending</option>
            </select>
            <EntryTools kind="sort" name={name} index={index} count={count} list={list} />
          </div>
        );
      })}
    </QueryPanel>
  );
}
