import { registerAccountDraft } from '../../../data/autosave/accountDrafts';
import type { FormEntries } from './formEntries';

/** What was entered and not submitted yet, by view. It outlives the form: people look things up in other views. */
let drafts = new Map<string, FormEntries>();

const noteChange = registerAccountDraft<typeof drafts, [string, FormEntries]>('forms', {
  read: () => drafts,
  show: (own = new Map()) => {
    drafts = own;
  },
  pack: (own) => [...own],
  unpack: (entries) => new Map(entries),
});

/** Those of whoever is signed in now. A form that is answered after a change of the account still belongs to its writer. */
export const getFormDrafts = () => drafts;

export function keepFormDraft(own: Map<string, FormEntries>, viewId: string, entered: FormEntries): void {
  if (Object.keys(entered).length > 0) own.set(viewId, entered);
  else own.delete(viewId);
  noteChange();
}
