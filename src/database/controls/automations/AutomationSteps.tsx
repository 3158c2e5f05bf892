/*
 * Draws the three cards of an automation: what starts it, an optional condition and what it does.
 * The cards hold no state. Each gets its step and reports a whole new one through `onChange`, so
 * the parent keeps the draft and has to pass it back before a control shows the change. Choosing
 * another type builds a fresh step, while other edits change the present one. When the property of
 * a condition or an action changes, its value goes through `valueAfterPropertyChange` in the same
 * report.
 */
import type { ReactNode } from 'react';
import { Button, Textarea } from '../../../kit';
import type { AutomationConditionRule } from '../../../shared/automationRecords';
import type { AutomationAction, AutomationTrigger, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isOneOf } from '../../../shared/objects';
import { VALUELESS_FILTER_CONDITIONS } from '../../engine/query/conditions';
import { createAutomationAction, createAutomationTrigger, getAutomationTokens } from '../../engine/rows/automations';
import { PROPERTY_TYPE_CONFIGS } from '../../engine/values/propertyTypes';
import { extractTextFromRichText } from '../../engine/values/text';
import { propertyOptions } from '../../filters';
import { choicesOf, Field, FieldRow, Hint, SelectField, TextField } from '../forms/fields';
import { ValueField, ValueProblem } from '../forms/ValueField';
import { valueAfterPropertyChange, withStoredChoice } from '../forms/valueChoices';
import { defaultActionProperty, editableProperties, withConfig } from './automationDrafts';
import styles from './automations.module.css';

/**
 * The keys here and in the lists below are what a step stores, and the cards compare against them;
 * the texts are only shown. Renaming a key would cut off the steps already stored with it.
 */
const TRIGGERS = choicesOf({ page_added: 'Page added', property_edited: 'Property edited', recurring: 'Recurring' });
const FREQUENCIES = choicesOf({ daily: 'Daily', weekly: 'Weekly', monthly: 'Monthly' });
const CONDITIONS = choicesOf({
  equals: 'Equals',
  does_not_equal: 'Does not equal',
  contains: 'Contains',
  is_empty: 'Is empty',
  is_not_empty: 'Is not empty',
});
const ACTIONS = choicesOf({
  edit_property: 'Edit property',
  add_page: 'Add page',
  edit_pages: 'Edit pages',
  send_notification: 'Send notification',
});

/**
 * What the cards share. `ConditionCard` uses it with a step that may be `undefined`, and there
 * `onChange(undefined)` removes the condition.
 */
interface StepProps<Step> {
  step: Step;
  properties: readonly SchemaProperty[];
  onChange: (step: Step) => void;
}

/**
 * Gives `undefined` for an id that is not set or whose property is gone, so callers have to cope
 * with a step that has no property.
 */
const propertyOf = (properties: readonly SchemaProperty[], id: unknown) =>
  properties.find(({ property_id }) => property_id === id);

/** Nobody edits what the system computes. */
const isEdited = ({ property_type }: SchemaProperty) => !PROPERTY_TYPE_CONFIGS[property_type]?.isComputed;

interface PropertySelectProps {
  label: string;
  properties: readonly SchemaProperty[];
  value: string;
  /** The others are listed, but can't be chosen. */
  isOffered?: (property: SchemaProperty) => boolean;
  onValueChange: (propertyId: string) => void;
}

/**
 * A select of properties that can list some without offering them. Without `isOffered` each
 * property can be chosen.
 */
function PropertySelect({ properties, value, isOffered = () => true, ...select }: PropertySelectProps) {
  // The stored id goes along with a label of its own, for a step whose property has been deleted
  // since.
  const choices = withStoredChoice(propertyOptions(properties), value, 'Deleted property');
  // Refused ids are gathered from the existing properties only, so a choice that stands for a
  // deleted one is never disabled.
  const refused = new Set(properties.filter((property) => !isOffered(property)).map(({ property_id }) => property_id));
  const options = choices.map((choice) => ({ ...choice, disabled: refused.has(choice.value) }));
  return <SelectField {...select} options={options} value={value} />;
}

/**
 * The label gives the section a name, by which assistive technology can find it as a region.
 */
function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.card} aria-label={title}>
      <h5>{title}</h5>
      {children}
    </section>
  );
}

/**
 * Defaults such as `weekly` and `UTC` are only shown while a setting is missing; they enter the
 * step when the user makes a choice. Computed properties are listed but can't be chosen, and they
 * are filtered out before a new trigger is created, so that it can't start with one of them.
 */
export function TriggerCard({ step, properties, onChange }: StepProps<AutomationTrigger>) {
  const config = asRecord(step.config);
  return (
    <Card title="When">
      <FieldRow>
        <SelectField
          label="Trigger type"
          options={TRIGGERS}
          value={step.type}
          onValueChange={(type) => onChange(createAutomationTrigger(type, properties.filter(isEdited)))}
        />
        {step.type === 'property_edited' && (
          <PropertySelect
            label="Trigger property"
            properties={properties}
            isOffered={isEdited}
            value={String(config.property_id || defaultActionProperty(properties))}
            onValueChange={(property_id) => onChange(withConfig(step, { property_id }))}
          />
        )}
        {step.type === 'recurring' && (
          <SelectField
            label="Frequency"
            options={FREQUENCIES}
            value={String(config.frequency || 'weekly')}
            onValueChange={(frequency) => onChange(withConfig(step, { frequency }))}
          />
        )}
      </FieldRow>
      {step.type === 'recurring' && (
        <Hint>
          Starts one interval after activation, in {String(config.timezone || 'UTC')}. Add page and notification run
          once; property edits apply to matching rows.
        </Hint>
      )}
    </Card>
  );
}

/**
 * Holds one condition at most; an `undefined` step means that there is none.
 */
export function ConditionCard({ step, properties, onChange }: StepProps<AutomationConditionRule | undefined>) {
  // A new condition starts with a property, `equals` and an empty text, so each field has
  // something to show at once.
  const add = () =>
    onChange({
      id: `condition-${Date.now()}`,
      property: defaultActionProperty(properties),
      condition: 'equals',
      value: '',
    });
  return (
    <Card title="Only if">
      {step && <ConditionFields step={step} properties={properties} onChange={onChange} />}
      {/* One button for both, so that it keeps the focus. */}
      <Button variant={step ? 'ghost' : 'outline'} size="sm" onClick={step ? () => onChange(undefined) : add}>
        {step ? 'Remove condition' : 'Add condition'}
      </Button>
    </Card>
  );
}

/**
 * Edits spread the old step first, so its id and the settings that were not touched stay. A
 * condition that needs no value hides the value field but keeps what was typed: going from
 * `equals` to one of those and back shows the old value again.
 */
function ConditionFields({ step, properties, onChange }: StepProps<AutomationConditionRule>) {
  // The property before a change. The select's handler needs it beside the new one to work out
  // what becomes of the value.
  const property = propertyOf(properties, step.property);
  // Part of an option's name is typed.
  const chosenFrom = step.condition === 'contains' ? undefined : property;
  const value = step.value ?? '';
  return (
    <>
      <FieldRow>
        <PropertySelect
          label="Condition property"
          properties={editableProperties(properties)}
          value={step.property}
          onValueChange={(id) =>
            onChange({
              ...step,
              property: id,
              value: valueAfterPropertyChange(value, property, propertyOf(properties, id)),
            })
          }
        />
        <SelectField
          label="Condition"
          options={CONDITIONS}
          value={step.condition}
          onValueChange={(condition) => onChange({ ...step, condition })}
        />
      </FieldRow>
      {!isOneOf(VALUELESS_FILTER_CONDITIONS, step.condition) && (
        <>
          <ValueField
            label="Condition value"
            property={chosenFrom}
            value={value}
            onChange={(next) => onChange({ ...step, value: next })}
          />
          <ValueProblem property={chosenFrom} value={value} />
        </>
      )}
    </>
  );
}

/** `children` say what the action changes. */
export function ActionCard({
  step,
  properties,
  onChange,
  children,
}: StepProps<AutomationAction> & { children: ReactNode }) {
  const config = asRecord(step.config);
  const editable = editableProperties(properties);
  // Searched among all properties and not just the editable ones, so the value field still knows
  // the type of a stored property that can no longer be chosen.
  const property = propertyOf(properties, config.property_id);
  // The value is edited as plain text, so the first edit replaces a stored rich text with its
  // plain form.
  const value = extractTextFromRichText(config.value);
  // Each patch is applied to the `step` of this drawing. Values that change together, such as a
  // property and its value, must go in one patch, since a second call would start from the old
  // step and undo the first.
  const change = (patch: object) => onChange(withConfig(step, patch));
  // The title of a new page is one entry of `config.properties`; the others are spread in before
  // it, so that typing a title does not drop them. The tokens at the end are listed for each type
  // of action.
  return (
    <Card title="Do this">
      <SelectField
        label="Action type"
        options={ACTIONS}
        value={step.type}
        onValueChange={(type) => onChange(createAutomationAction(type, editable))}
      />
      {(step.type === 'edit_property' || step.type === 'edit_pages') && (
        <>
          <FieldRow>
            <PropertySelect
              label="Action property"
              properties={editable}
              value={String(config.property_id)}
              onValueChange={(property_id) =>
                change({
                  property_id,
                  value: valueAfterPropertyChange(value, property, propertyOf(properties, property_id)),
                })
              }
            />
            <ValueField
              label="Action value"
              property={property}
              value={value}
              onChange={(next) => change({ value: next })}
            />
          </FieldRow>
          <ValueProblem property={property} value={value} />
          {children}
        </>
      )}
      {step.type === 'add_page' && (
        <TextField
          label="New page title"
          value={extractTextFromRichText(asRecord(config.properties).title)}
          onChange={(title) => change({ properties: { ...asRecord(config.properties), title } })}
        />
      )}
      {step.type === 'send_notification' && (
        <>
          <Field label="Notification message">
            {(id) => (
              <Textarea
                id={id}
                value={String(config.message ?? '')}
                onChange={({ target }) => change({ message: target.value })}
              />
            )}
          </Field>
          <Hint>
            Shown to you inside TalvoMindra when the app is open. This does not send email or push notifications.
          </Hint>
        </>
      )}
      <ul className={styles.tokens} aria-label="Formula and mention tokens">
        {getAutomationTokens().map((token) => (
          <li key={token}>
            <code>{token}</code>
          </li>
        ))}
      </ul>
    </Card>
  );
}
