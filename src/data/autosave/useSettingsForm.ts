import { dequal } from 'dequal';
import { useState } from 'react';
import { useSettings } from '../../core/settings/SettingsProvider';
import type { UserSettings } from '../../core/settings/userSettings';
import { useUnsavedReport } from '../../core/settings/useUnsavedReport';
import { useOutcome } from '../../kit/useOutcome';
import { errorText } from '../../shared/errorText';
import type { JsonRecord } from '../../shared/json';
import { differences, useUnsavedForm } from './useUnsavedForm';

interface SettingsFormOptions<Values> {
  /** The settings that the form saves. */
  keys: readonly string[];
  /** Their values as the form shows them. */
  read: (settings: UserSettings) => Values;
  failure?: string;
}

/**
 * A form for stored settings: what was edited, over what is stored. The edits are kept when the form is left. A field starts
 * over when it is changed on the server or in another window.
 */
export function useSettingsForm<Values extends JsonRecord>(
  name: string,
  { keys, read, failure = 'Save failed' }: SettingsFormOptions<Values>,
) {
  const { settings, takeBack } = useSettings();
  const stored = read(settings);
  const [source, setSource] = useState(stored);
  const [typed, setTyped] = useState<Partial<Values>>({});
  const edits = differences(typed, stored);
  if (!dequal(source, stored)) {
    for (const field in differences(stored, source)) delete edits[field];
    setSource(stored);
    setTyped(edits);
  }
  const values: Values = { ...stored, ...edits };
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();
  useUnsavedReport(keys, outcome, failure);
  return {
    values,
    /** What differs from the stored settings, to be saved. */
    edits,
    isEdited: Object.keys(edits).length > 0,
    isSaving,
    outcome,
    unsaved: useUnsavedForm(name, values, stored),
    edit(change: (before: Values) => Partial<Values>): void {
      // What could not be saved is an edit again: it must not be stored behind the back of whoever changes it.
      const before = takeBack(keys);
      const unsaved = before ? differences(stored, read(before)) : {};
      if (before) setSource(read(before));
      setTyped((latest) => ({ ...unsaved, ...latest, ...change({ ...stored, ...latest }) }));
      outcome.clear();
    },
    /** Brings back what was left unsaved. */
    restore(earlier: JsonRecord): void {
      setTyped((latest) => ({ ...latest, ...earlier }));
    },
    /** Runs a save, which reports its own success. */
    async submit(save: () => Promise<void>): Promise<void> {
      outcome.clear();
      setSaving(true);
      try {
        await save();
      } catch (error) {
        outcome.fail(`${failure}: ${errorText(error, 'Unknown error')}`);
      } finally {
        setSaving(false);
      }
    },
  };
}
