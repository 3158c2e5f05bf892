import { type FormEvent, useState } from 'react';
import { PROPERTY_TYPE_CONFIGS } from '../../database/engine/values/propertyTypes';
import { Button } from '../../kit/Button';
import { Input } from '../../kit/Input';
import { SelectField } from '../../kit/Select';
import type { KnownPropertyType } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import styles from './RowProperties.module.css';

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
  onCreate: (name: string, type: string) => Promise<void>;
  onCancel: () => void;
}

/** Adds a property to the database of the row, and so to all its rows. */
export function NewPropertyForm({ onCreate, onCancel }: NewPropertyFormProps) {
  const [name, setName] = useState('');
  const [type, setType] = useState('text');
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');

  const create = async (event: FormEvent) => {
    event.preventDefault();
    if (isSaving || name.trim() === '') return;
    setSaving(true);
    setError('');
    try {
      await onCreate(name, type);
    } catch (failure) {
      setError(errorText(failure, 'Failed to add property. Please try again.'));
    } finally {
      setSaving(false);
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
            event.stopPropagation();
            onCancel();
          }}
        />
      </div>
      <div className={styles.field}>
        Type
        <SelectField aria-label="Property type" options={TYPES} value={type} onValueChange={setType} />
      </div>
      <Button type="submit" size="sm" disabled={isSaving || name.trim() === ''}>
        Create property
      </Button>
      <Button variant="ghost" size="sm" onClick={onCancel}>
        Cancel
      </Button>
      {error && <p role="alert">{error}</p>}
    </form>
  );
}
