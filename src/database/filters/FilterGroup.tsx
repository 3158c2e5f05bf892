/*
 * Draws a filter tree as nested fieldsets and turns each edit into a new tree. A rule row merges
 * the changed part into its rule, fits the result to the chosen property and hands it up. The
 * group around it puts the node back at its index and passes a copy of itself to its own
 * `onChange`, and so on up to the root. Nothing here keeps state, so what is shown follows from
 * the `node` that comes down. Nested groups are drawn by the same component one level deeper.
 */
import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { cx, NativeSelect } from '../../kit';
import { ToolButton } from '../../kit/ToolButton';
import type { DatabaseRow, FilterNode, FilterRule, FilterTree, SchemaProperty } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import { holdsUserIds } from '../cells/values/valueTexts';
import { listChanges } from '../engine/values/listChanges';
import { kindOf } from '../engine/values/propertyTypes';
import { FilterValueEditor } from './FilterValueEditor';
import { conditionsOfRule, defaultFilterValue, normalizeFilterRule, propertyOptions } from './filterRules';
import styles from './filters.module.css';

/**
 * `onChange` takes a complete replacement for `node`, not a patch. The node that was passed in is
 * never mutated.
 */
interface NodeProps<Node> {
  node: Node;
  properties: readonly SchemaProperty[];
  rows: readonly DatabaseRow[];
  onChange: (node: Node) => void;
  /** The buttons that move and remove the node. */
  tools?: ReactNode;
}

/**
 * Only the class name is capped: a group at depth 5 gets `depth-3`, while nesting itself has no
 * limit.
 */
const MAX_STYLED_DEPTH = 3;

/** Rules name people by their names, but the authors of rows by their ids. */
function kindOfPerson(property: SchemaProperty | undefined): 'name' | 'id' | null {
  // The check for people comes first, so a people property counts as 'name' whatever
  // `holdsUserIds` says of it. A property that names nobody, or a missing one, gives null.
  if (property && kindOf(property.property_type) === 'people') return 'name';
  return property && holdsUserIds(property) ? 'id' : null;
}

function FilterRuleRow({ node: rule, properties, rows, onChange, tools }: NodeProps<FilterRule>) {
  const find = (id: string) => properties.find(({ property_id }) => property_id === id);
  const property = find(rule.property);
  // The patched rule is fitted to the property it now names, not to the one it had. A "greater
  // than 5" rule on a number that moves to a checkbox thus becomes `equals` with 'true', because a
  // checkbox offers no `greater_than`.
  const change = (patch: Partial<FilterRule>) => {
    const next = { ...rule, ...patch };
    onChange(normalizeFilterRule(next, find(next.property), rows));
  };
  const changeProperty = (id: string) => {
    const next = find(id);
    // A text would pass for a person whom nobody can look up any more, and the id of an author for a text.
    const isNewKind = kindOfPerson(next) !== kindOfPerson(property);
    // The default is made for the old condition, and `change` then fits both. With `equals` on a
    // text moved to people, the value starts as an empty list, the condition becomes
    // `contains_any`, and the first person in the rows is filled in, if there is one.
    change({ property: id, ...(isNewKind && { value: defaultFilterValue(next, rule.condition) }) });
  };
  return (
    <div className={styles.rule}>
      <NativeSelect
        id={rule.id}
        aria-label="Filter property"
        options={propertyOptions(properties)}
        value={rule.property}
        onValueChange={changeProperty}
      />
      <NativeSelect
        aria-label="Filter condition"
        options={conditionsOfRule(property?.property_type, rule.condition)}
        value={rule.condition}
        onValueChange={(condition) => change({ condition })}
      />
      <FilterValueEditor
        label="Filter value"
        rule={rule}
        property={property}
        rows={rows}
        onChange={(value) => change({ value })}
      />
      {tools}
    </div>
  );
}

export function AddButtons({ node: group, properties, rows, onChange }: NodeProps<FilterTree>) {
  const [first] = properties;
  // Gives a list of one rule or none, so that a group can still be added while there are no
  // properties.
  const newRules = (): FilterRule[] => {
    if (!first) return [];
    const value = defaultFilterValue(first, 'equals');
    // The empty `property` and the `equals` are placeholders: normalizing writes in the id of the
    // first property and swaps the condition where its type does not offer it, such as
    // `contains_any` for a multi-select.
    return [normalizeFilterRule({ id: generateUuid(), property: '', condition: 'equals', value }, first, rows)];
  };
  const add = (nodesOf: (rules: FilterRule[]) => FilterNode[]) => {
    const rules = newRules();
    // `flushSync` makes React render the new rule before the next line runs. Without it, the
    // lookup by id could come before the rule's property select, which carries that id, is in the
    // document.
    flushSync(() => onChange({ ...group, filters: [...group.filters, ...nodesOf(rules)] }));
    // The pressed button may have gone with the note that there are no filters.
    document.getElementById(rules[0]?.id ?? '')?.focus();
  };
  return (
    <div className={styles.add}>
      <button type="button" data-add data-once disabled={!first} onClick={() => add((rules) => rules)}>
        <Plus aria-hidden /> Add filter
      </button>
      <button
        type="button"
        data-once
        onClick={() => add((filters) => [{ id: generateUuid(), operator: 'and', filters }])}
      >
        <Plus aria-hidden /> Add group
      </button>
    </div>
  );
}

/** A group of rules and nested groups. */
export function FilterGroup({ depth, ...props }: NodeProps<FilterTree> & { depth: number }) {
  const { node: group, properties, rows, onChange } = props;
  const list = listChanges(group.filters, (filters) => onChange({ ...group, filters }));
  // The ends of the list cannot move outwards, so a node that is alone in its group has both
  // arrows disabled.
  const toolsOf = (index: number, kind: string) => (
    <span className={styles.tools}>
      <ToolButton label={`Move ${kind} up`} disabled={index === 0} onClick={() => list.move(index, 'up')}>
        <ArrowUp />
      </ToolButton>
      <ToolButton
        label={`Move ${kind} down`}
        disabled={index === group.filters.length - 1}
        onClick={() => list.move(index, 'down')}
      >
        <ArrowDown />
      </ToolButton>
      <ToolButton label={`Remove ${kind}`} onClick={() => list.remove(index)}>
        <X />
      </ToolButton>
    </span>
  );

  return (
    <fieldset
      aria-label="Filter group"
      className={cx('filter-group-card', `depth-${Math.min(depth, MAX_STYLED_DEPTH)}`, styles.group)}
    >
      <div className={styles.groupHead}>
        <strong>Group</strong>
        <span className={styles.toggles}>
          {(['and', 'or'] as const).map((operator) => (
            <button
              key={operator}
              type="button"
              aria-pressed={group.operator === operator}
              onClick={() => onChange({ ...group, operator })}
            >
              {operator === 'and' ? 'All' : 'Any'}
            </button>
          ))}
        </span>
        <span className={styles.sentence}>Match {group.operator === 'and' ? 'all' : 'any'} of the rules below.</span>
        {props.tools}
      </div>
      {group.filters.map((node, index) => {
        // `list.change` replaces by position, so the index has to come from the same
        // `group.filters` that `list` was made from.
        const shared = { properties, rows, onChange: (next: FilterNode) => list.change(index, next) };
        // The key is the node's id rather than its index, so a field keeps its typed text when its
        // rule moves. The operator stands before each node but the first: three nodes show it
        // twice.
        return (
          <Fragment key={node.id}>
            {index > 0 && <span className={styles.operator}>{group.operator.toUpperCase()}</span>}
            {'filters' in node ? (
              <FilterGroup {...shared} node={node} depth={depth + 1} tools={toolsOf(index, 'group')} />
            ) : (
              <FilterRuleRow {...shared} node={node} tools={toolsOf(index, 'filter')} />
            )}
          </Fragment>
        );
      })}
      {group.filters.length === 0 && <p className={styles.sentence}>No rules in this group yet.</p>}
      <AddButtons {...props} />
    </fieldset>
  );
}
