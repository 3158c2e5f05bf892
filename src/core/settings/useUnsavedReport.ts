import { useState } from 'react';
import type { useOutcome } from '../../kit/useOutcome';
import { useSettings } from './SettingsProvider';

/**
 * Says in a form's status line that some of its settings could not be stored, also when the form is opened again, and
 * when they are stored after all.
 */
export function useUnsavedReport(
  keys: readonly string[],
  outcome: Pick<ReturnType<typeof useOutcome>, 'fail' | 'succeed'>,
  heading: string,
): void {
  const { unsaved } = useSettings();
  const reason = unsaved && keys.some((key) => unsaved.keys.has(key)) ? unsaved.reason : null;
  const [reported, setReported] = useState<string | null>(null);
  if (reason === reported) return;
  setReported(reason);
  // While others are unsaved, these were taken back.
  if (!unsaved) outcome.succeed('Your changes are saved now.');
  else if (reason !== null) outcome.fail(`${heading}: ${reason}`);
}
