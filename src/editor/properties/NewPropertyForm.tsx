/*
 * Asks for the name and type of a new property and hands them to onCreate. useSending runs that
 * call: it supplies the recall passed along with it, and tells whether it is still under way and
 * whether it may be cancelled. When creating fails, the name and type stay in the form and an
 * error appears below them.
 */
import { type FormEvent, useState } from 'react';
import type { Recall } from '../../data/autosave/recall';
import { useSending } from '../../data/autosave/useSending';
import { PROPERTY_TYPE_CONFIGS } from '../../database/engine/values/propertyTypes';
import { Button } from '../../kit/Button';
import { Input } from '../../kit/Input';
import { SelectField } from '../../kit/Select';
import type { KnownPropertyType } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import styles from './RowProperties.module.css';

/**
 * The types are offered in this order, with labels from PROPERTY_TYPE_CONFIGS.
 */
const OFFERED: readonly KnownPropertyType[] = [
  'text',
  'number',
  'select',
  'status',
  'multi_select',
  'checkbox',
  'button',
  'unique_id',
  'place',
  'date',
  'formula',
  'relation',
  'rollup',
];
const TYPES = OFFERED.map((value) => ({ value, label: PROPERTY_TYPE_CONFIGS[value].name }));

interface NewPropertyFormProps {
  onCreate: (name: string, type: string, recall: Recall) => Promise<void>;
  onCancel: () => void;
}

/** Adds a property to the database of the row, and so to all its rows. */
export function NewPropertyForm({ onCreate, onCancel }: NewPropertyFormProps) {
  const [name, setName] = useState('');
  const [type, setType] = useState('text');
  const { isSending, mayCancel, cancel, leave, send } = useSending(onCancel);
  const [error, setError] = useState('');

  const create = async (event: FormEvent) => {
    // The browser would otherwise submit the form itself and load a new page.
    event.preventDefault();
    // Repeats the condition that disables the button, so a second submit during sending creates
    // nothing. A name of spaces counts as empty.
    if (isSending || name.trim() === '') return;
    // An error from the last attempt should not stand beside the new one.
    setError('');
    try {
      await send((recall) => onCreate(name, type, recall));
    } catch (failure) {
      setError(errorText(failure, 'Failed to add property. Please try again.'));
    }
  };

  return (
    <form className={styles.form} aria-label="Add database row property form" onSubmit={create}>
      <div className={styles.field}>
        Property name
        <Input
          aria-label="Property name"
          autoFocus
          value={name}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return;
            // Escape here is meant for the form alone, so React handlers further out do not get it
            // as well.
            event.stopPropagation();
            leave();
          }}
        />
      </div>
      <div className={styles.field}>
        Type
        <SelectField aria-label="Property type" options={TYPES} value={type} onValueChange={setType} />
      </div>
      <Button type="submit" size="sm" disabled={isSending || name.trim() === ''}>
        Create property
      </Button>
      <Button variant="ghost" size="sm" disabled={!mayCancel} onClick={cancel}>
        Cancel
      </Button>
      {error && <p role="alert">{error}</p>}
    </form>
  );
}
