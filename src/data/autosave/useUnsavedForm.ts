import { dequal } from 'dequal';
import { useEffect, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { tabStore } from '../../core/safeStorage';
import { asRecord, type JsonRecord } from '../../shared/json';
import { useBeforeUnloadGuard } from './useBeforeUnloadGuard';

export interface UnsavedForm {
  /** What was typed here before the form was left, where the form does not hold it; null when there is none. */
  earlier: JsonRecord | null;
  discard: () => void;
}

/** The values that are not the same in `others`: what a form sends of its fields, so that it leaves all others alone. */
export function differences<Values extends object>(values: Values, others: NoInfer<Partial<Values>>): Partial<Values> {
  const changed: Partial<Values> = { ...values };
  for (const field in changed) if (dequal(changed[field], others[field])) delete changed[field];
  return changed;
}

/**
 * For a form with a "Save" button: keeps its edits in this tab when it is left, also by a reload or for another account.
 * The form opens with what is stored, and offers them. Not for secrets.
 */
export function useUnsavedForm(name: string, values: JsonRecord, saved: JsonRecord): UnsavedForm {
  const { user } = useAuth();
  // The account may change before this form has gone.
  const [key] = useState(() => `talvomindra.unsavedForm.${user?.id}.${name}`);
  const [left, setLeft] = useState(() => asRecord(tabStore.getJson(key)));

  const edits = differences(values, saved);
  const earlier = differences(left, { ...saved, ...values });
  // What has been saved after all must not be offered again once its field is edited.
  if (Object.keys(earlier).length < Object.keys(left).length) setLeft(earlier);
  const kept = JSON.stringify({ ...earlier, ...edits });
  useEffect(() => {
    if (kept === '{}') tabStore.remove(key);
    else tabStore.setText(key, kept);
  }, [key, kept]);
  useBeforeUnloadGuard(Object.keys(edits).length > 0);

  return {
    earlier: Object.keys(earlier).length > 0 ? earlier : null,
    discard: () => setLeft({}),
  };
}

/** The texts among a form's earlier values. */
export const textsOf = (values: JsonRecord): Record<string, string> =>
  Object.fromEntries(Object.entries(values).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
