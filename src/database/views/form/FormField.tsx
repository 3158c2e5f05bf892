/*
 * Draws the control for one property of a form, chosen by the kind of its type, and reports
 * changes through `onChange` without holding the value itself. Checkboxes return first, then the
 * kinds made of several controls, then those with a single one; a type without an editor shows
 * only its name. Options are identified by `optionKey`, which the form's entries use as well, so
 * that a stored choice finds its control.
 */
import { useId, useState } from 'react';
import { Checkbox, Input, SelectField, Textarea } from '../../../kit';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { DatabaseDateEditor } from '../../cells/dates';
import { OptionPill } from '../../cells/options/OptionPill';
import { PlaceFields } from '../../cells/places';
import { readNumberField } from '../../cells/values/numberFields';
import { inputPropsOf, NOT_A_NUMBER } from '../../cells/values/valueTexts';
import { storedIds, toggleItem } from '../../engine/layouts/viewFormats';
import { isTyped, kindOf } from '../../engine/values/propertyTypes';
import { getPropertyOptions } from '../../engine/values/values';
import styles from './form.module.css';
import { optionKey } from './formEntries';

interface FormFieldProps {
  property: SchemaProperty;
  value: unknown;
  onChange: (value: unknown) => void;
}

const optionsOf = (property: SchemaProperty) =>
  getPropertyOptions(property).map((option) => {
    const { id, value, name, label, color } = option;
    return {
      value: optionKey(option),
      label: <OptionPill name={String(name || label || value || id)} color={color} />,
    };
  });

/** The editors that are several controls under one name. */
function GroupEditor({ property, value, onChange }: FormFieldProps) {
  const kind = kindOf(property.property_type);
  const config = property.property_config;
  if (kind === 'place') return <PlaceFields value={value} config={config} onChange={onChange} />;
  if (kind === 'date') {
    return <DatabaseDateEditor presentation="inline" value={value ?? ''} config={config} onChange={onChange} />;
  }
  // Place and date have returned above, and `FormField` sends just one other kind here, `options`.
  // A click toggles one key within the whole list of chosen ones.
  const chosen = storedIds(value);
  return (
    <div className={styles.options}>
      {optionsOf(property).map((option) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
        <label key={option.value} className={styles.check}>
          <Checkbox
            checked={chosen.includes(option.value)}
            onCheckedChange={() => onChange(toggleItem(chosen, option.value))}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}

export function FormField(props: FormFieldProps) {
  const { property, value, onChange } = props;
  const id = useId();
  const { property_type: type, property_name: name } = property;
  const kind = kindOf(type);
  // Anything but a string, a missing value included, becomes an empty text, so the controls below
  // get a string on every render. The hooks around this line have to stay above the first return,
  // because their order may not depend on the kind.
  const text = typeof value === 'string' ? value : '';
  // In a field of one line, the lines that a template begins with would run together.
  const [hasLines] = useState(type !== 'title' && text.includes('\n'));

  if (kind === 'checkbox') {
    return (
      // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
      <label className={styles.check}>
        <Checkbox checked={value === true} onCheckedChange={(isChecked) => onChange(isChecked)} />
        <span className={styles.label}>{name}</span>
      </label>
    );
  }
  // A `label` can point at one control only, so these kinds are named by the legend of a fieldset.
  if (kind === 'place' || kind === 'date' || kind === 'options') {
    return (
      <fieldset className={styles.group}>
        <legend className={styles.label}>{name}</legend>
        <GroupEditor {...props} />
      </fieldset>
    );
  }
  // `required` alone would accept a title of spaces. The pattern below also asks for one character
  // that is not blank: ' a ' passes, '  ' does not.
  const isTitle = type === 'title';
  // While this holds, the input carries a custom validity message, and the browser refuses to
  // submit the form. The `ref` callback is a new function on each render, so React calls it again
  // each time and the message follows the text.
  const isNoNumber = kind === 'number' && readNumberField(text, property) === undefined;
  if (kind !== 'option' && kind !== 'people' && !isTyped(type)) return <p className={styles.label}>{name}</p>;
  return (
    <div className={styles.field}>
      <label className={styles.label} htmlFor={id}>
        {isTitle ? `${name} *` : name}
      </label>
      {kind === 'option' ? (
        <SelectField
          id={id}
          options={[{ value: '', label: 'Empty' }, ...optionsOf(property)]}
          placeholder="Empty"
          value={text}
          onValueChange={onChange}
        />
      ) : hasLines ? (
        <Textarea id={id} rows={4} value={text} onChange={(event) => onChange(event.target.value)} />
      ) : (
        <Input
          id={id}
          {...inputPropsOf(type)}
          ref={(input) => input?.setCustomValidity(isNoNumber ? NOT_A_NUMBER : '')}
          required={isTitle}
          pattern={isTitle ? '.*\\S.*' : undefined}
          placeholder={isTitle ? 'Untitled' : undefined}
          value={text}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </div>
  );
}
