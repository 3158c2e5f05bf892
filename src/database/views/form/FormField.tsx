import { useId } from 'react';
import { Checkbox, Input, SelectField } from '../../../kit';
import type { PropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import { DatabaseDateEditor } from '../../cells/dates';
import { OptionPill } from '../../cells/options/OptionPill';
import { PlaceFields } from '../../cells/places';
import { useDecimalComma } from '../../cells/useDecimalComma';
import { storedIds, toggleItem } from '../../engine/layouts/viewFormats';
import { getPropertyOptions } from '../../engine/values/values';
import styles from './form.module.css';

interface FormFieldProps {
  property: SchemaProperty;
  value: unknown;
  onChange: (value: unknown) => void;
}

const INPUT_TYPES: Partial<Record<PropertyType, string>> = {
  title: 'text',
  text: 'text',
  rich_text: 'text',
  people: 'text',
  number: 'number',
  email: 'email',
  url: 'url',
  phone_number: 'tel',
};

const optionsOf = (property: SchemaProperty) =>
  getPropertyOptions(property).map(({ id, value, name, label, color }) => ({
    value: String(id || value || name),
    label: <OptionPill name={String(name || label || value || id)} color={color} />,
  }));

/** The editors that are several controls under one name. */
function GroupEditor({ property, value, onChange }: FormFieldProps) {
  const { property_type: type, property_config: config } = property;
  if (type === 'place') return <PlaceFields value={value} config={config} onChange={onChange} />;
  if (type === 'date') {
    return <DatabaseDateEditor presentation="inline" value={value ?? ''} config={config} onChange={onChange} />;
  }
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
  const commaProps = useDecimalComma();
  const { property_type: type, property_name: name } = property;
  const text = typeof value === 'string' ? value : '';

  if (type === 'checkbox') {
    return (
      // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
      <label className={styles.check}>
        <Checkbox checked={value === true} onCheckedChange={(isChecked) => onChange(isChecked)} />
        <span className={styles.label}>{name}</span>
      </label>
    );
  }
  if (type === 'place' || type === 'date' || type === 'multi_select') {
    return (
      <fieldset className={styles.group}>
        <legend className={styles.label}>{name}</legend>
        <GroupEditor {...props} />
      </fieldset>
    );
  }
  const isChoice = type === 'select' || type === 'status';
  const isTitle = type === 'title';
  if (!isChoice && !INPUT_TYPES[type]) return <p className={styles.label}>{name}</p>;
  return (
    <div className={styles.field}>
      <label className={styles.label} htmlFor={id}>
        {isTitle ? `${name} *` : name}
      </label>
      {isChoice ? (
        <SelectField
          id={id}
          options={[{ value: '', label: 'Empty' }, ...optionsOf(property)]}
          placeholder="Empty"
          value={text}
          onValueChange={onChange}
        />
      ) : (
        <Input
          id={id}
          type={INPUT_TYPES[type]}
          step={type === 'number' ? 'any' : undefined}
          required={isTitle}
          pattern={isTitle ? '.*\\S.*' : undefined}
          placeholder={isTitle ? 'Untitled' : undefined}
          value={text}
          onChange={(event) => onChange(event.target.value)}
          {...(type === 'number' && commaProps)}
        />
      )}
    </div>
  );
}
