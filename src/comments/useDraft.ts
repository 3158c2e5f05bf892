import { useCallback, useState } from 'react';
import { registerAccountDraft } from '../core/accountCaches';
import { setLeaveGuard } from '../data/autosave/leaveGuard';

let drafts = new Map<string, string>();

const guardDrafts = () =>
  setLeaveGuard(
    useDraft,
    [...drafts.values()].some((text) => text.trim() !== ''),
  );

registerAccountDraft(
  () => drafts,
  (own = new Map()) => {
    drafts = own;
    guardDrafts();
  },
);

/** The keys of the texts that were begun, by how they start. */
export const findDrafts = (start: string): string[] => [...drafts.keys()].filter((key) => key.startsWith(start));

/** A text that is being written. It is still there when its panel was closed and is opened again. */
export function useDraft(key: string, initial = ''): [text: string, setText: (text: string | null) => void] {
  // A reply that arrives after a change of the account still belongs to the writer.
  const [own] = useState(() => drafts);
  const [text, setText] = useState(() => own.get(key) ?? initial);
  const change = useCallback(
    (next: string | null) => {
      setText(next ?? initial);
      if (next === null || next === initial) own.delete(key);
      else own.set(key, next);
      guardDrafts();
    },
    [own, key, initial],
  );
  return [text, change];
}
