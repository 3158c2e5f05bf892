/*
 * Shows a place as a button with its text and edits it in a dialog. Opening takes two copies of
 * the value: one is edited, the other stays as the base for comparison. Saving sends only the
 * fields that differ between them, laid over the value as it is by then. The dialog closes once
 * `onSave` gives a truthy result; otherwise the entries stay and an error appears.
 */
import { type FormEvent, useState } from 'react';
import { differences } from '../../../data/autosave/useUnsavedForm';
import { Button, cx, Dialog, DialogContent } from '../../../kit';
import type { PlaceValue } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { formatPlaceValue, normalizePlaceValue } from '../../engine/values/values';
import { PlaceFields } from './PlaceFields';
import styles from './places.module.css';

interface PlaceCellEditorProps {
  value: unknown;
  config?: unknown;
  label?: string;
  /** True when the place is stored; the dialog stays open until then. */
  onSave: (place: PlaceValue) => unknown;
}

const NOT_SAVED =
  'Could not save this place. Your entries have been kept. Check your connection and workspace access, then try Save place again.';

/** A place as text, and the dialog that edits it. */
export function PlaceCellEditor({ value, config, label = 'Place', onSave }: PlaceCellEditorProps) {
  // Null means that the dialog is closed; anything else is the record being edited, with its
  // fields as typed until saving normalizes them.
  const [draft, setDraft] = useState<unknown>(null);
  const [opened, setOpened] = useState<PlaceValue>();
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const text = formatPlaceValue(value);

  // Ignored during a save, so that its outcome still finds the dialog and the entries in place.
  const close = () => {
    if (!isSaving) setDraft(null);
  };
  const save = async (event: FormEvent) => {
    event.preventDefault();
    event.stopPropagation();
    // Submitting again while a save is running must not store the place twice.
    if (isSaving) return;
    setSaving(true);
    setError('');
    try {
      // Another window may have changed the other fields meanwhile.
      const edits = differences(normalizePlaceValue(draft), opened ?? {});
      // A falsy result is thrown to share the path of a rejected save: the draft is kept and the
      // message shown.
      if (!(await onSave({ ...normalizePlaceValue(value), ...edits }))) throw new Error('Place save was not confirmed');
      setDraft(null);
    } catch (failure) {
      logger.warn('A place could not be saved:', failure);
      setError(NOT_SAVED);
    } finally {
      setSaving(false);
    }
  };

  return (
    <>
      <button
        type="button"
        data-opens-value
        className={cx('place-cell database-place-trigger', styles.trigger, !text && styles.empty)}
        data-quiet={text ? undefined : ''}
        aria-haspopup="dialog"
        aria-expanded={draft !== null}
        aria-label={`Edit ${label}: ${text || 'Empty'}`}
        title={text || 'Empty'}
        onClick={(event) => {
          // Keeps the click from also reaching handlers on the elements around the button.
          event.stopPropagation();
          setError('');
          // Both copies must come from the same value, or fields that nobody touched would count
          // as edits and overwrite newer ones.
          setOpened(normalizePlaceValue(value));
          setDraft(normalizePlaceValue(value));
        }}
      >
        <span className={styles.text}>{text || 'Empty'}</span>
      </button>
      {draft !== null && (
        <Dialog open onOpenChange={close} disablePointerDismissal>
          <DialogContent isolated showClose={false} aria-label={`Edit ${label}`} className={styles.dialog}>
            <form className={styles.form} onSubmit={save}>
              <h2 className={styles.title}>{label}</h2>
              <PlaceFields value={draft} config={config} onChange={setDraft} disabled={isSaving} />
              {error && (
                <p role="alert" className={styles.error}>
                  {error}
                </p>
              )}
              <div className={styles.buttons}>
                <Button variant="outline" size="sm" disabled={isSaving} onClick={close}>
                  Cancel
                </Button>
                <Button type="submit" size="sm" busy={isSaving}>
                  {isSaving ? 'Saving…' : 'Save place'}
                </Button>
              </div>
            </form>
          </DialogContent>
        </Dialog>
      )}
    </>
  );
}
