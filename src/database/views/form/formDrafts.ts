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

export const readFormDraft = (viewId: string): FormDraft => drafts.get(viewId) ?? {};

export function keepFormDraft(viewId: string, draft: FormDraft): void {
  if (Object.values(draft).some((value) => value !== '' && value !== false)) drafts.set(viewId, draft);
  else drafts.delete(viewId);
  guardDrafts();
}
