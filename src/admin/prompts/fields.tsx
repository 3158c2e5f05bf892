/*
 * Form fields shared by the prompt editors: a single line, a text area with a character count, and
 * a JSON field built on that text area. They report plain values instead of DOM events. The JSON
 * field alone keeps state, a draft of the typed text, and it shares its parser and formatter with
 * the other prompt code.
 */
import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { Input } from '../../kit/Input';
import { SettingsField } from '../../kit/SettingsPanel';
import { Textarea } from '../../kit/Textarea';
import { parseJsonField, prettyJson } from './promptEdits';
import styles from './prompts.module.css';

/**
 * Narrows the DOM props so that value is a required string, which the character count relies on,
 * and onChange gets the text itself.
 */
type FieldProps<Tag extends 'input' | 'textarea'> = Omit<ComponentProps<Tag>, 'value' | 'onChange'> & {
  value: string;
  onChange: (value: string) => void;
};

export function LineField({ label, onChange, ...input }: FieldProps<'input'> & { label: string }) {
  const id = useId();
  return (
    <SettingsField label={label} htmlFor={id}>
      <Input id={id} {...input} onChange={(event) => onChange(event.target.value)} />
    </SettingsField>
  );
}

type TextFieldProps = FieldProps<'textarea'> & { label?: string; note?: ReactNode };

/** A text area with a count of its characters. */
export function TextField({ label, note, onChange, ...textarea }: TextFieldProps) {
  const id = useId();
  // The default of four rows stands before the spread, so a caller can override it, as the base
  // prompt does with six.
  return (
    <div className="settings-field">
      {label && <label htmlFor={id}>{label}</label>}
      <Textarea id={id} rows={4} {...textarea} onChange={(event) => onChange(event.target.value)} />
      <p className={styles.counter}>
        <span aria-live="polite">{note}</span>
        <span>{textarea.value.length} chars</span>
      </p>
    </div>
  );
}

export const INVALID_JSON = <span className={styles.invalid}>Invalid JSON</span>;

interface JsonFieldProps {
  label: string;
  placeholder: string;
  value: unknown;
  /** Hears only of text that parses; undefined for a blank field. */
  onChange: (value: unknown) => void;
}

/** Holds the text as typed, so that the caret stays put and half-written JSON can be finished. */
export function JsonField({ value, onChange, ...field }: JsonFieldProps) {
  // The draft remembers the value it was typed for. It is shown while the prop is still that
  // value; a change from outside makes it stale, and the formatted value appears instead.
  const [draft, setDraft] = useState<{ text: string; of: unknown } | null>(null);
  const text = draft && draft.of === value ? draft.text : prettyJson(value);
  // Valid text is dropped on blur, which shows the value neatly indented. Invalid text stays, so
  // it can still be corrected.
  const isValid = parseJsonField(text) !== null;
  return (
    <TextField
      {...field}
      className={styles.code}
      spellCheck={false}
      value={text}
      aria-invalid={!isValid}
      note={isValid ? 'Looks good' : INVALID_JSON}
      onChange={(typed) => {
        const parsed = parseJsonField(typed);
        // Typing {"a":1} yields a new object, which is both remembered here and reported. The
        // comparison is by identity, so the draft survives when the parent hands back that very
        // object. Text that does not parse is tied to the current value, which stays in force.
        setDraft({ text: typed, of: parsed ? parsed.value : value });
        if (parsed) onChange(parsed.value);
      }}
      onBlur={() => isValid && setDraft(null)}
    />
  );
}
