/*
 * Puts a settings panel's fields into a form with a common footer. Submitting, by the button or by
 * Enter, hands the caller's onSave to form.submit. The state in `form` then drives the status
 * line, the busy button and the hint about unsaved changes.
 */
import type { ReactNode } from 'react';
import type { useSettingsForm } from '../data/autosave/useSettingsForm';
import { SettingsActionButton, SettingsActions } from '../kit/SettingsPanel';
import { UnsavedOffer } from '../kit/UnsavedOffer';
import type { JsonRecord } from '../shared/json';
import styles from './settings.module.css';

interface SettingsFormProps {
  /**
   * Asks only for the members used here, so this component does not depend on which settings a
   * form edits.
   */
  form: Pick<
    ReturnType<typeof useSettingsForm>,
    'isEdited' | 'isSaving' | 'outcome' | 'submit' | 'unsaved' | 'restore'
  >;
  saveLabel: string;
  isSaveDisabled?: boolean;
  onSave: () => Promise<void>;
  children: ReactNode;
}

/** A panel's fields, followed by its status line and its save button. */
export function SettingsForm({ form, saveLabel, isSaveDisabled, onSave, children }: SettingsFormProps) {
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again, losing
        // the state in memory.
        event.preventDefault();
        void form.submit(onSave);
      }}
    >
      <UnsavedOffer<JsonRecord> form={form.unsaved} onRestore={form.restore} />
      {children}
      <div className="settings-footer">
        {form.outcome.line}
        <SettingsActions>
          <SettingsActionButton type="submit" tone="primary" busy={form.isSaving} disabled={isSaveDisabled}>
            {form.isSaving ? 'Saving...' : saveLabel}
          </SettingsActionButton>
          {form.isEdited && !form.isSaving && <span className="settings-field-hint">Changes not saved yet</span>}
        </SettingsActions>
      </div>
    </form>
  );
}
