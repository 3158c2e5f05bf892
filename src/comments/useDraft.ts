import { useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountDraft } from '../data/autosave/accountDrafts';

const begin = (texts: Record<string, string | undefined> = {}) => createStore(() => texts);
let drafts = begin();

const noteChange = registerAccountDraft<typeof drafts, [string, string | undefined]>('comments', {
  read: () => drafts,
  show: (own = begin()) => {
    drafts = own;
  },
  pack: (own) => Object.entries(own.getState()).filter(([, text]) => text?.trim()),
  unpack: (texts) => begin(Object.fromEntries(texts)),
});

/** The keys of the texts that were begun, by how they start. */
export const findDrafts = (start: string): string[] =>
  Object.entries(drafts.getState()).flatMap(([key, text]) => (text !== undefined && key.startsWith(start) ? key : []));

/**
 * A text that is being written. It is still there when its panel was closed and is opened again. `drop` forgets it, or
 * as much as was sent of it: the next one may have begun behind that.
 */
export function useDraft(key: string, initial = '') {
  // A reply that arrives after a change of the account still belongs to the writer.
  const [own] = useState(() => drafts);
  const text = useStore(own, (texts) => texts[key] ?? initial);
  const write = (next: string | undefined) => {
    own.setState({ [key]: next === initial ? undefined : next });
    noteChange();
  };
  const drop = (sent?: string) => {
    const now = own.getState()[key] ?? initial;
    if (now.startsWith(sent ?? now)) write(now.slice((sent ?? now).length) || undefined);
  };
  return { text, write, drop };
}
