/*
 * Draws the editor for one value as text: a three-row textarea when `multiline` is set, a
 * single-line input otherwise, with save and cancel buttons beside it. Each change goes to the
 * draft first and then to the host through `onChange`. Saving and cancelling, by key or by button,
 * are only reported; the host decides what becomes of the text.
 */
import { Check, X } from 'lucide-react';
import { type ChangeEvent, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useTextDraft } from '../../../data/autosave/useTextDraft';
import { cx } from '../../../kit';
import type { PropertyType } from '../../../shared/databaseTypes';
import { kindOf } from '../../engine/values/propertyTypes';
import { useDecimalComma } from '../useDecimalComma';
import styles from './values.module.css';
import { inputTypeOf } from './valueTexts';

interface PropertyFieldProps {
  type: PropertyType;
  name: string;
  value: string;
  /** The value itself, which may change while the host edits it. */
  stored: string;
  multiline: boolean;
  onChange: (text: string) => void;
  onSave: () => void;
  onCancel: () => void;
}

/** The text of a value while its host edits it. */
export function PropertyField({
  type,
  name,
  value,
  stored,
  multiline,
  onChange,
  onSave,
  onCancel,
}: PropertyFieldProps) {
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  // Text that the draft merges goes straight to the host's `onChange`, so the host's copy follows
  // it without a keystroke.
  const draft = useTextDraft(stored, field, { onMerge: onChange });
  const commaProps = useDecimalComma();
  // Takes the focus once, on mount and before the browser paints; `preventScroll` keeps the page
  // from jumping to the field.
  useLayoutEffect(() => field.current?.focus({ preventScroll: true }), []);

  const change = (text: string) => {
    draft.type(text);
    onChange(text);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter adds a line in a multiline field, while in a single-line field it saves like
    // Enter alone.
    const isSaving = event.key === 'Enter' && !(multiline && event.shiftKey);
    if (!isSaving && event.key !== 'Escape') return;
    // Without this, the Enter that saves would also put a line break into the textarea.
    event.preventDefault();
    if (isSaving) onSave();
    else onCancel();
  };
  const common = {
    ref: field,
    className: cx(styles.field, multiline && styles.multiline),
    'aria-label': `${name || 'Text'} property`,
    value: draft.text ?? value,
    // Coming back from the buttons beside it, the field still holds what was typed.
    onFocus: () => draft.text === null && draft.open(value),
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change(event.target.value),
    onKeyDown,
  };
  return (
    <div className={styles.editing}>
      {multiline ? (
        <textarea {...common} rows={3} />
      ) : (
        <input {...common} type={inputTypeOf(type)} step="any" {...(kindOf(type) === 'number' && commaProps)} />
      )}
      <EditButtons onSave={onSave} onCancel={onCancel} />
    </div>
  );
}

export function EditButtons({ onSave, onCancel }: { onSave: () => void; onCancel: () => void }) {
  return (
    <span className={styles.editButtons}>
      <button type="button" aria-label="Save property value" title="Save" onClick={onSave}>
        <Check aria-hidden />
      </button>
      <button type="button" aria-label="Cancel property edit" title="Cancel" onClick={onCancel}>
        <X aria-hidden />
      </button>
    </span>
  );
}
