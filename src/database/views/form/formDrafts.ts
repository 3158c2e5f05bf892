import { registerAccountDraft } from '../../../core/accountCaches';
import { setLeaveGuard } from '../../../data/autosave/leaveGuard';

export type FormDraft = Readonly<Record<string, unknown>>;

/** What was entered and not submitted yet, by view. It outlives the form: people look things up in other views. */
let drafts = new Map<string, FormDraft>();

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

export function keepFormDraft(own: Map<string, FormDraft>, viewId: string, draft: FormDraft): void {
  if (Object.values(draft).some((value) => value !== '' && value !== false)) own.set(viewId, draft);
  else own.delete(viewId);
  guardDrafts();
}
