/*
 * Edits the conditional_color_rules array in the view's format. ColorRules reads the array and
 * renders a ColorRule for each entry; a ColorRule reports partial patches, which listChanges turns
 * into the next array for queueViewFormatUpdate. Every edit therefore writes the whole list, and
 * the position in it matters because it sets the precedence.
 */
import { Plus } from 'lucide-react';
import { useStore } from 'zustand';
import { Button, cx, NativeSelect, PopoverItem } from '../../../kit';
import type { DatabaseRow, FilterRule, JsonRecord, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { listChanges } from '../../engine/values/listChanges';
import { OPTION_COLORS } from '../../engine/values/presentation';
import { conditionsOfRule, FilterValueEditor, normalizeFilterRule, propertyOptions } from '../../filters';
import { useDatabaseSession } from '../../session/session';
import type { ViewRecord } from '../../session/stores/viewStore';
import { CheckField, choicesOf } from '../forms/fields';
import { useAccessibleRows } from '../queries/useAccessibleRows';
import { conditionOn, createColorRule, shownCondition } from './colorRuleEdits';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';

const TARGETS = choicesOf({ row: 'Row', cell: 'Cell' });
const COLORS = OPTION_COLORS.filter(({ value }) => value !== 'default').map(({ value, name }) => ({
  value,
  label: name,
}));

interface ColorRuleProps {
  rule: JsonRecord;
  /**
   * Position counted from one, used in the accessible names to tell the controls of different
   * rules apart.
   */
  number: number;
  properties: readonly SchemaProperty[];
  rows: readonly DatabaseRow[];
  /**
   * Takes just the keys that change, not the complete rule.
   */
  onChange: (patch: JsonRecord) => void;
  onRemove: () => void;
}

function ColorRule({ rule, number, properties, rows, onChange, onRemove }: ColorRuleProps) {
  // The stored rule is loose JSON, so the controls work from this condition instead. Its property
  // may be undefined, which the code below allows for.
  const { condition, property } = shownCondition(rule, properties);
  const find = (id: string) => properties.find(({ property_id }) => property_id === id);
  // Edits to the property, the condition and the value all pass through here. The property is
  // looked up from the new condition, not taken from `property`, because changing the property
  // select makes the two differ.
  const setCondition = (next: FilterRule) => onChange({ filter: normalizeFilterRule(next, find(next.property), rows) });
  // Without a target of its own, a cell rule colors the cell of the property it tests. Switching
  // from row to cell stores this id, and switching back stores '', so an old target does not come
  // back later.
  const targetId = String(rule.target_property_id || condition.property);
  // A missing or unlisted color shows as blue; 'default' counts as unlisted because COLORS leaves
  // it out. The result also becomes part of a CSS variable name, so it has to be one of the listed
  // values.
  const color = COLORS.find(({ value }) => value === rule.color)?.value ?? 'blue';
  // A rule without an `enabled` key counts as enabled; just a stored false turns it off. Choosing
  // another property or condition builds a new condition with conditionOn, which is not given the
  // old value, while editing the value keeps the rest of the condition.
  return (
    <div
      className={cx('notion-conditional-color-rule', styles.colorRule)}
      style={{ borderLeftColor: `var(--notion-db-color-rule-${color}-accent)` }}
    >
      <CheckField label="Enabled" checked={rule.enabled !== false} onChange={(enabled) => onChange({ enabled })} />
      <NativeSelect
        aria-label={`Color rule target ${number}`}
        options={TARGETS}
        value={rule.target === 'cell' ? 'cell' : 'row'}
        onValueChange={(target) => onChange({ target, target_property_id: target === 'cell' ? targetId : '' })}
      />
      {rule.target === 'cell' && (
        <NativeSelect
          aria-label={`Color rule target property ${number}`}
          className={styles.wide}
          options={propertyOptions(properties)}
          value={targetId}
          onValueChange={(target_property_id) => onChange({ target_property_id })}
        />
      )}
      <NativeSelect
        aria-label={`Color rule property ${number}`}
        options={propertyOptions(properties)}
        value={condition.property}
        onValueChange={(id) => setCondition(conditionOn(find(id)))}
      />
      <NativeSelect
        aria-label={`Color rule condition ${number}`}
        options={conditionsOfRule(property?.property_type, condition.condition)}
        value={condition.condition}
        onValueChange={(next) => setCondition(conditionOn(property, next))}
      />
      <div className={styles.wide}>
        <FilterValueEditor
          label={`Color rule value ${number}`}
          rule={condition}
          property={property}
          rows={rows}
          emptyChoice="Choose value"
          onChange={(value) => setCondition({ ...condition, value })}
        />
      </div>
      <NativeSelect
        aria-label={`Color rule color ${number}`}
        options={COLORS}
        value={color}
        onValueChange={(next) => onChange({ color: next })}
      />
      <Button variant="ghost" size="sm" onClick={onRemove}>
        Remove
      </Button>
    </div>
  );
}

/** Colors rows or cells that match a condition. Earlier rules win. */
export function ColorRules({ view }: { view: ViewRecord }) {
  const { schema, actions } = useDatabaseSession();
  const properties = useStore(schema, (state) => state.properties);
  // Passed down for the value editor and for normalizing a condition, both of which take the rows
  // as well as the property.
  const rows = useAccessibleRows();
  const stored = view.format.conditional_color_rules;
  // Anything but an array counts as no rules. Mapping keeps one record for each stored entry, so
  // the indexes used below match the stored positions.
  const rules = Array.isArray(stored) ? stored.map(asRecord) : [];
  // Works on the rules of this render and addresses them by index. A rule without an id also gets
  // its index as React key, so its identity is then its position. Adding is disabled while there
  // are no properties, since a new rule is created from them.
  const list = listChanges(rules, (next) => void actions.queueViewFormatUpdate({ conditional_color_rules: next }));
  return (
    <div className="notion-layout-setting-group notion-conditional-color-settings">
      <MenuSection title="Color rules">
        {rules.map((rule, index) => (
          <ColorRule
            key={String(rule.id ?? index)}
            rule={rule}
            number={index + 1}
            properties={properties}
            rows={rows}
            onChange={(patch) => list.change(index, patch)}
            onRemove={() => list.remove(index)}
          />
        ))}
        <PopoverItem
          icon={<Plus />}
          data-once
          disabled={properties.length === 0}
          onClick={() => list.add(createColorRule(properties))}
        >
          Add color rule
        </PopoverItem>
      </MenuSection>
    </div>
  );
}
