import { accountHere, registerAccountCache } from '../../core/accountCaches';
import { tabStore } from '../../core/safeStorage';
import { asRecord } from '../../shared/json';
import { setLeaveGuard } from './leaveGuard';

/** What somebody has begun to write in one part of the app. */
interface AccountDraft<Draft, Entry> {
  read: () => Draft;
  show: (draft: Draft | undefined) => void;
  /** As plain data, for the tab's storage. Empty when nothing was begun. */
  pack: (draft: Draft) => Entry[];
  unpack: (entries: Entry[]) => Draft;
  /** It is no loss that the browser must ask about before the window closes. */
  isMinor?: boolean;
}

const KEY = 'talvomindra.drafts';

/** What an earlier start of this tab has left, until the part of the app that it belongs to has loaded. */
const left = new Map(Object.entries(asRecord(tabStore.getJson(KEY))));
const writerOf = (key: string) => key.slice(0, key.indexOf(' '));
/** Ends the key of what is no loss. */
const MINOR = ' (minor)';
const guardLeft = () =>
  setLeaveGuard(
    left,
    [...left.keys()].some((key) => writerOf(key) === accountHere() && !key.endsWith(MINOR)),
  );
guardLeft();

/** What each part holds now. */
const packers = new Set<() => [string, unknown[]][]>();
const isBegun = ([, entries]: [string, unknown[]]) => entries.length > 0;

/** Whose drafts may lie in the storage. Those of somebody who has logged out stay in the open window alone. */
const writers = new Set([accountHere(), ...[...left.keys()].map(writerOf)]);

const isHidden = () => globalThis.document?.visibilityState === 'hidden';

/**
 * A phone ends a hidden window without a word, so the drafts are noted while it is hidden. At all other times the storage is
 * empty: a copy of the tab must not offer again what this one sends.
 */
function note(isLeft = isHidden()): void {
  const begun = () => [...left, ...[...packers].flatMap((pack) => pack().filter(isBegun))];
  const held = isLeft ? begun().filter(([key]) => writers.has(writerOf(key))) : [];
  // Where they don't fit, older ones must not stay.
  if (held.length === 0 || !tabStore.setJson(KEY, Object.fromEntries(held))) tabStore.remove(KEY);
}

registerAccountCache((userId) => {
  if (userId) writers.add(userId);
  else writers.clear();
  guardLeft();
  note();
});

note();
globalThis.window?.addEventListener('visibilitychange', () => note());
globalThis.window?.addEventListener('pagehide', () => note(true));

/**
 * Registers what somebody has begun to write. Another window may change the account at any time: the text then waits
 * for its writer, and nobody else sees it. It is there again when the phone has ended the app in the background. `name` is
 * another one when the entries change their form. Call the result after each change.
 */
export function registerAccountDraft<Draft, Entry>(
  name: string,
  { read, show, pack, unpack, isMinor = false }: AccountDraft<Draft, Entry>,
): () => void {
  const waiting = new Map<string, Draft>();
  const keyOf = (userId: string | undefined) => `${userId} ${name}${isMinor ? MINOR : ''}`;
  const noteChange = () => {
    setLeaveGuard(waiting, !isMinor && pack(read()).length > 0);
    if (isHidden()) note();
  };
  const showOf = (userId: string | undefined) => {
    const key = keyOf(userId);
    const entries = left.get(key);
    if (userId && Array.isArray(entries)) waiting.set(userId, unpack(entries));
    left.delete(key);
    guardLeft();
    show(userId ? waiting.get(userId) : undefined);
    noteChange();
  };
  registerAccountCache((userId, earlierId) => {
    if (earlierId) waiting.set(earlierId, read());
    showOf(userId);
  });
  packers.add(() => {
    const drafts = new Map<string | undefined, Draft>([...waiting, [accountHere(), read()]]);
    return [...drafts].map(([id, draft]) => [keyOf(id), pack(draft)]);
  });
  showOf(accountHere());
  return noteChange;
}
