import { dequal } from 'dequal';
import { useState } from 'react';
import { useUnsavedReport } from '../core/settings/useUnsavedReport';
import { differences, useUnsavedForm } from '../data/autosave/useUnsavedForm';
import { useOutcome } from '../kit/useOutcome';
import { errorText } from '../shared/errorText';
import type { JsonRecord } from '../shared/json';

/**
 * An editable copy of stored settings, kept when the form is left. A field starts over when it is changed on the server
 * or in another window. `keys`: the settings that the form saves, when its fields are named otherwise.
 */
export function useSettingsForm<Values extends JsonRecord>(name: string, stored: Values, keys = Object.keys(stored)) {
  const [source, setSource] = useState(stored);
  const [values, setValues] = useState(stored);
  if (!dequal(source, stored)) {
    setSource(stored);
    setValues({ ...values, ...differences(stored, source) });
  }
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();
  useUnsavedReport(keys, outcome, 'Save failed');
  return {
    values,
    isEdited: !dequal(values, stored),
    isSaving,
    outcome,
    unsaved: useUnsavedForm(name, values, stored),
    edit(change: (before: Values) => Values): void {
      setValues(change);
      outcome.clear();
    },
    /** Brings back what was left unsaved. */
    restore(earlier: JsonRecord): void {
      setValues({ ...values, ...earlier });
    },
    /** Runs a save, which reports its own success. */
    async submit(save: () => Promise<void>): Promise<void> {
      outcome.clear();
      setSaving(true);
      try {
        await save();
      } catch (error) {
        outcome.fail(`Save failed: ${errorText(error, 'Unknown error')}`);
      } finally {
        setSaving(false);
      }
    },
  };
}
