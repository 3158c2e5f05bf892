import { registerAccountDraft } from '../../../core/accountCaches';

/** By view and column. */
let names = new Map<string, Map<string, string>>();

registerAccountDraft(
  () => names,
  (own = new Map()) => {
    names = own;
  },
);

/** The names of new cards that were typed on a board and not added yet, by column. A reload forgets them. */
export function newCardNames(viewId: string): Map<string, string> {
  const own = names.get(viewId) ?? new Map<string, string>();
  names.set(viewId, own);
  return own;
}
