import { registerAccountDraft } from '../../../core/accountCaches';
import { setLeaveGuard } from '../../../data/autosave/leaveGuard';
import type { FormEntries } from './formEntries';

/** What was entered and not submitted yet, by view. It outlives the form: people look things up in other views. */
let drafts = new Map<string, FormEntries>();

const guardDrafts = () => setLeaveGuard(keepFormDraft, drafts.size > 0);

registerAccountDraft(
  () => drafts,
  (own = new Map()) => {
    drafts = own;
    guardDrafts();
  },
);

/** Those of whoever is signed in now. A form that is answered after a change of the account still belongs to its writer. */
export const getFormDrafts = () => drafts;

export function keepFormDraft(own: Map<string, FormEntries>, viewId: string, entered: FormEntries): void {
  if (Object.keys(entered).length > 0) own.set(viewId, entered);
  else own.delete(viewId);
  guardDrafts();
}
