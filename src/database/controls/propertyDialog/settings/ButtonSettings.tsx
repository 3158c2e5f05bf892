/*
 * Renders the fields for a button property: its label, its color and its action, plus a target and
 * a value when the action sets a property. It holds no state of its own. The stored settings are
 * normalized for display, and an edit is merged into that normalized copy, normalized again and
 * handed to onChange.
 */
import { BUTTON_COLORS, normalizeButtonConfig } from '../../../engine/rows/buttons';
import { getWritableProperties } from '../../../engine/values/formValues';
import { OPTION_COLORS } from '../../../engine/values/presentation';
import { propertyOptions } from '../../../filters';
import { choicesOf, FieldRow, SelectField, TextField } from '../../forms/fields';
import { ValueField, ValueProblem } from '../../forms/ValueField';
import { valueAfterPropertyChange } from '../../forms/valueChoices';
import type { SectionProps } from './sectionProps';

/**
 * Takes order and labels from OPTION_COLORS but keeps just the values that BUTTON_COLORS also has.
 */
const COLORS = OPTION_COLORS.filter(({ value }) => BUTTON_COLORS.some((color) => color === value)).map(
  ({ value, name }) => ({ value, label: name }),
);
const ACTIONS = choicesOf({ mark_clicked: 'Record click', set_property: 'Set property', open_page: 'Open row page' });

export function ButtonSettings({ config: stored, others, onChange }: SectionProps) {
  const config = normalizeButtonConfig(stored);
  const { action } = config;
  // The merge is shallow: a patch with `action` replaces the whole action. Callers that alter one
  // part of it therefore spread the current action first, or its type and target would be lost.
  const change = (patch: object) => onChange(normalizeButtonConfig({ ...config, ...patch }));
  const find = (id: string) => others.find(({ property_id }) => property_id === id);
  // The first target is proposed whenever another action type is picked, and is undefined if
  // nothing is writable. Buttons are left out, so a button cannot set another button.
  const targets = propertyOptions(
    getWritableProperties(others).filter(({ property_type }) => property_type !== 'button'),
  );
  // A new target also changes the value: valueAfterPropertyChange gets the old value with the old
  // and the new property, so both must be looked up before the change is applied. That patch
  // carries the id and the value together, which keeps them from disagreeing in between.
  return (
    <>
      <FieldRow>
        <TextField label="Button label" value={config.label} onChange={(label) => change({ label })} />
        <SelectField
          label="Button color"
          options={COLORS}
          value={config.color}
          onValueChange={(color) => change({ color })}
        />
      </FieldRow>
      <SelectField
        label="Button action"
        options={ACTIONS}
        value={action.type}
        onValueChange={(type) => change({ action: { type, target_property_id: targets[0]?.value } })}
      />
      {action.type === 'set_property' && (
        <>
          <FieldRow>
            <SelectField
              label="Target property"
              options={targets.length > 0 ? targets : [{ value: '', label: 'No editable properties' }]}
              value={action.target_property_id}
              onValueChange={(id) =>
                change({
                  action: {
                    ...action,
                    target_property_id: id,
                    value: valueAfterPropertyChange(String(action.value), find(action.target_property_id), find(id)),
                  },
                })
              }
            />
            <ValueField
              label="Value"
              property={find(action.target_property_id)}
              value={String(action.value)}
              onChange={(value) => change({ action: { ...action, value } })}
            />
          </FieldRow>
          <ValueProblem property={find(action.target_property_id)} value={String(action.value)} />
        </>
      )}
    </>
  );
}
