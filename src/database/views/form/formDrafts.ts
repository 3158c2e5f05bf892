import { registerAccountCache } from '../../../core/accountCaches';
import { setLeaveGuard } from '../../../data/autosave/leaveGuard';

export type FormDraft = Readonly<Record<string, unknown>>;

/** What was entered and not submitted yet, by view. It outlives the form: people look things up in other views. */
const drafts = new Map<string, FormDraft>();

registerAccountCache(() => {
  drafts.clear();
  setLeaveGuard(drafts, false);
});

export const readFormDraft = (viewId: string): FormDraft => drafts.get(viewId) ?? {};

export function keepFormDraft(viewId: string, draft: FormDraft): void {
  if (Object.values(draft).some((value) => value !== '' && value !== false)) drafts.set(viewId, draft);
  else drafts.delete(viewId);
  setLeaveGuard(drafts, drafts.size > 0);
}
