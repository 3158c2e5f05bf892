import { dequal } from 'dequal';
import { useState } from 'react';
import { useOutcome } from '../kit/useOutcome';
import { errorText } from '../shared/errorText';

/** An editable copy of stored settings. It starts over when those change, on the server or in another window. */
export function useSettingsForm<Values>(stored: Values) {
  const [source, setSource] = useState(stored);
  const [values, setValues] = useState(stored);
  if (!dequal(source, stored)) {
    setSource(stored);
    setValues(stored);
  }
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();
  return {
    values,
    isSaving,
    outcome,
    edit(change: (before: Values) => Values): void {
      setValues(change);
      outcome.clear();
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
