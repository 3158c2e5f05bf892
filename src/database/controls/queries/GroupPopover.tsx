/*
 * Edits the grouping of a view: which properties it groups by, in which order and in which
 * direction. The popover derives everything from the groups it is given and hands back a whole new
 * list, so the owner must pass the updated list in again for a change to show. QueryPanel supplies
 * the frame, and EntryTools moves or removes entries. The only local state is whether an entry's
 * property menu is open.
 */
import { ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import { AnchoredMenu, DropdownMenuItem } from '../../../kit';
import type { GroupEntry, SchemaProperty } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { isDescending } from '../../engine/query/sort';
import { listChanges } from '../../engine/values/listChanges';
import { kindOf } from '../../engine/values/propertyTypes';
import { EntryTools, QueryPanel } from './QueryPanel';
import styles from './queries.module.css';
import { propertiesFor } from './queryEntries';

interface GroupPopoverProps {
  anchor: () => HTMLElement | null;
  properties: readonly SchemaProperty[];
  groups: readonly GroupEntry[];
  /** Gets the whole list after each change. */
  onGroupsChange: (groups: GroupEntry[]) => unknown;
  onClose: () => void;
}

/**
 * The direction is what gets stored; the text is the button's face, and the title also goes in
 * lower case into its description.
 */
const DIRECTIONS = [
  { direction: 'asc', text: 'A→Z', title: 'Ascending' },
  { direction: 'desc', text: 'Z→A', title: 'Descending' },
] as const;

const CHOICES_PLACE = { margin: 10, gap: 4 } as const;

/**
 * Picks the fields that a group entry stores about its property, so that the rest of the schema
 * record, such as its config, is not copied into the view.
 */
const fieldsOf = ({ property_id, property_name, property_type }: SchemaProperty) => ({
  property_id,
  property_name,
  property_type,
});

interface GroupPropertyProps {
  /**
   * Undefined when the entry's property is no longer in the schema. The button then shows the text
   * icon.
   */
  property: SchemaProperty | undefined;
  name: string;
  choices: readonly SchemaProperty[];
  onChoose: (property: SchemaProperty) => void;
}

/**
 * The current choice is marked by object identity, so property and choices must come from the same
 * properties array; copies would leave no item checked.
 */
function GroupProperty({ property, name, choices, onChoose }: GroupPropertyProps) {
  const opener = useRef<HTMLButtonElement>(null);
  // Kept per entry, so one entry's menu opens without affecting the others.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        ref={opener}
        type="button"
        className={styles.property}
        aria-label={`Change group property for ${name}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <PropertyTypeIcon type={property?.property_type ?? 'text'} />
        <span>{name}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      {isOpen && (
        <AnchoredMenu
          label={`Properties to group by instead of ${name}`}
          anchor={() => opener.current}
          placement={CHOICES_PLACE}
          width={220}
          onClose={() => setOpen(false)}
        >
          {choices.map((choice) => (
            <DropdownMenuItem
              key={choice.property_id}
              role="menuitemradio"
              icon={<PropertyTypeIcon type={choice.property_type} />}
              aria-label={`Group by ${choice.property_name}`}
              aria-checked={choice === property}
              onClick={() => onChoose(choice)}
            >
              {choice.property_name}
            </DropdownMenuItem>
          ))}
        </AnchoredMenu>
      )}
    </>
  );
}

/** By what a view groups its rows: the first entry gives the outermost groups. */
export function GroupPopover({ anchor, properties, groups, onGroupsChange, onClose }: GroupPopoverProps) {
  const list = listChanges(groups, (next) => void onGroupsChange(next));
  // Properties of the 'result' kind are not offered for grouping.
  const groupable = properties.filter(({ property_type }) => kindOf(property_type) !== 'result');
  // The first property that a new entry could use. When there is none, the add button is disabled
  // and, if the database has properties at all, a note says why.
  const [free] = propertiesFor(null, groups, groupable);
  return (
    <QueryPanel
      title="Group"
      anchor={anchor}
      closeText="Close group menu"
      clear={{ text: 'Clear all groups', run: () => void onGroupsChange([]) }}
      add={{
        text: 'Add a group',
        isPossible: free !== undefined,
        // New groups start ascending and get an id of their own, which serves as the React key. An
        // entry without an id is keyed by its property id instead.
        run: () => free && list.add({ id: generateUuid(), ...fieldsOf(free), direction: 'asc' }),
      }}
      nothing={['No groups applied to this view', 'Group by a property to organize your data']}
      note={!free && properties.length > 0 ? 'All groupable properties are already used.' : undefined}
      onClose={onClose}
    >
      {groups.map((group, index) => {
        // Searches all properties and not just the groupable ones, so an existing entry keeps its
        // current name and icon even if its type is not on offer.
        const property = properties.find(({ property_id }) => property_id === group.property_id);
        // The schema's name comes first, so a rename shows at once. For a deleted property the
        // name stored in the entry is used, and then the plain word. Empty names are passed over
        // too.
        const name = property?.property_name || group.property_name || 'property';
        return (
          <div key={group.id ?? group.property_id} data-entry className={styles.entry}>
            <span className={styles.level}>{index === 0 ? 'Group by' : 'Then by'}</span>
            <GroupProperty
              property={property}
              name={name}
              choices={propertiesFor(group, groups, groupable)}
              onChoose={(choice) => list.change(index, fieldsOf(choice))}
            />
            <span className={styles.directions}>
              {DIRECTIONS.map(({ direction, text, title }) => (
                <button
                  key={direction}
                  type="button"
                  title={title}
                  aria-description={`Sort ${name} groups ${title.toLowerCase()}`}
                  aria-pressed={isDescending(group.direction) === (direction === 'desc')}
                  onClick={() => list.change(index, { direction })}
                >
                  {text}
                </button>
              ))}
            </span>
            <EntryTools kind="group" name={name} index={index} count={groups.length} list={list} />
          </div>
        );
      })}
    </QueryPanel>
  );
}
