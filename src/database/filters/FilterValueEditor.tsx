/*
 * Renders the control in which a rule's value is edited. The property and condition decide which
 * one: nothing at all, a select of authors, a checkbox select, a number, text or date input, a
 * select of options, or a row of toggle buttons. The value shown comes from the rule and changes
 * go out through `onChange`; only the number field keeps state of its own, for text that is still
 * being typed.
 */
import { useState } from 'react';
import { UserInfoService } from '../../data/users/UserInfoService';
import { Input, NativeSelect, type NativeSelectProps } from '../../kit';
import type { DatabaseRow, FilterRule, SchemaProperty } from '../../shared/databaseTypes';
import { numberFieldText, readNumberField } from '../cells/values/numberFields';
import { useUserNames } from '../cells/values/UserDisplay';
import { holdsUserIds, NOT_A_NUMBER, numberInputProps } from '../cells/values/valueTexts';
import { compileAccessor, isChecked } from '../engine/values/values';
import { chosenNames, getFilterValueKind, getFilterValueOptions } from './filterRules';
import styles from './filters.module.css';

/**
 * `onChange` gets a list from the toggle buttons and a single text from the other controls.
 */
interface FilterValueEditorProps {
  label: string;
  rule: FilterRule;
  property: SchemaProperty | undefined;
  /** People are offered from these. */
  rows?: readonly DatabaseRow[];
  /** Stands first among a property's options, for a rule that has no value. */
  emptyChoice?: string;
  onChange: (value: string | string[]) => void;
}

const CHECKED = [
  { value: 'true', label: 'Checked' },
  { value: 'false', label: 'Unchecked' },
];

/** Reads a number as cells do. While there is none in what is typed, the rule keeps the last one. */
function NumberField({
  property,
  value,
  onChange,
  ...input
}: Pick<FilterValueEditorProps, 'onChange'> & { property: SchemaProperty; value: string }) {
  // Null means that nothing is being typed and the field shows the rule's own value.
  const [typed, setTyped] = useState<string | null>(null);
  const text = typed ?? numberFieldText(value, property);
  // `undefined` stands for text that is no number. Such text stays in the field after blur, marked
  // as invalid, whereas readable text gives way to the rule's value.
  const isRefused = readNumberField(text, property) === undefined;
  return (
    <Input
      {...input}
      {...numberInputProps()}
      placeholder="Enter number..."
      value={text}
      aria-invalid={isRefused || undefined}
      title={isRefused ? NOT_A_NUMBER : undefined}
      onChange={({ target }) => {
        // The raw text is kept apart from the number it stands for: if it reads as 2, the rule
        // gets '2' while the field goes on showing what was typed. A null from the reader clears
        // the rule's value.
        setTyped(target.value);
        const number = readNumberField(target.value, property);
        if (number !== undefined) onChange(String(number ?? ''));
      }}
      onBlur={() => !isRefused && setTyped(null)}
    />
  );
}

interface AuthorSelectProps
  extends Pick<NativeSelectProps<string>, 'aria-label' | 'className' | 'value' | 'onValueChange'> {
  property: SchemaProperty;
  rows?: readonly DatabaseRow[];
}

/** Rows hold the ids of their authors, which nobody could type. */
function AuthorSelect({ property, rows = [], ...select }: AuthorSelectProps) {
  useUserNames();
  // The rule's own author is added because a rule such as "does not equal" can hide each row of
  // that author, and the select would then have no entry for its value. The set removes repeats,
  // so rows by A, A and B with a rule on C give A, B and C.
  const ids = new Set([...rows.flatMap(compileAccessor(property)), select.value].filter(Boolean).map(String));
  const authors = [...ids].map((id) => ({ value: id, label: UserInfoService.nameOf(id) }));
  return <NativeSelect {...select} options={[{ value: '', label: 'Choose a person' }, ...authors]} />;
}

/** The control for a rule's value, chosen by its property and condition. */
export function FilterValueEditor({ label, rule, property, rows, emptyChoice, onChange }: FilterValueEditorProps) {
  const kind = getFilterValueKind(property, rule.condition);
  if (!property || kind === 'none') return null;
  const field = { 'aria-label': label, className: styles.value, value: String(rule.value ?? '') };
  // This must come before the checks on `kind`, since an author property has the kind 'text' and
  // would otherwise get a plain input for an id.
  if (holdsUserIds(property)) {
    return <AuthorSelect {...field} property={property} rows={rows} onValueChange={onChange} />;
  }
  if (kind === 'checkbox') {
    // A value from the time of another type is compared as one of the two.
    const value = String(isChecked(rule.value));
    return <NativeSelect {...field} value={value} options={CHECKED} onValueChange={onChange} />;
  }
  if (kind === 'number') return <NumberField {...field} property={property} onChange={onChange} />;
  if (kind === 'text' || kind === 'date') {
    const placeholder = kind === 'text' ? 'Enter value...' : undefined;
    return <Input {...field} type={kind} placeholder={placeholder} onChange={({ target }) => onChange(target.value)} />;
  }

  const chosen = chosenNames(property, rule.value);
  // Chosen names that are no longer offered are put at the end, so 'Gone' beside Open and Done can
  // still be seen and switched off.
  const options = [...new Set([...getFilterValueOptions(property, rows), ...chosen])];
  if (kind === 'option') {
    const choices = options.map((name) => ({ value: name, label: name }));
    // A rule without a value needs an entry for '', or the select would have nothing to match it.
    // With `emptyChoice` the entry stays after a choice is made, so the value can be cleared
    // again.
    if (emptyChoice || chosen.length === 0) {
      choices.unshift({ value: '', label: emptyChoice ?? (options.length > 0 ? 'Choose value' : 'No options') });
    }
    return <NativeSelect {...field} value={chosen[0] ?? ''} options={choices} onValueChange={onChange} />;
  }
  // A press removes the name or appends it. Switching off the last one sends an empty list, which
  // `normalizeFilterRule` replaces with the first available name where the caller uses it, as a
  // rule row does.
  return (
    <fieldset className={styles.toggles} aria-label="Filter values">
      {options.map((value) => (
        <button
          key={value}
          type="button"
          aria-pressed={chosen.includes(value)}
          onClick={() => onChange(chosen.includes(value) ? chosen.filter((one) => one !== value) : [...chosen, value])}
        >
          {value}
        </button>
      ))}
      {options.length === 0 && <span>No values available</span>}
    </fieldset>
  );
}
