import { registerAccountDraft } from '../../../core/accountCaches';
import { setLeaveGuard } from '../../../data/autosave/leaveGuard';

/** By view and column. */
let names = new Map<string, Map<string, string>>();

/** Also while another board is open, a reload would forget them. */
const guardNames = () =>
  setLeaveGuard(
    keepNewCardName,
    [...names.values()].some((own) => [...own.values()].some((name) => name.trim() !== '')),
  );

registerAccountDraft(
  () => names,
  (own = new Map()) => {
    names = own;
    guardNames();
  },
);

/** The names of new cards that were typed on a board and not added yet, by column. The one used last comes last. */
export function newCardNames(viewId: string): Map<string, string> {
  const own = names.get(viewId) ?? new Map<string, string>();
  names.set(viewId, own);
  return own;
}

/** Null forgets the name. */
export function keepNewCardName(own: Map<string, string>, columnId: string, name: string | null): void {
  own.delete(columnId);
  if (name !== null) own.set(columnId, name);
  guardNames();
}
