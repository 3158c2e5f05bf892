/*
 * Keeps each account's default and recent share destinations in local storage, and decides which
 * destinations and save modes the dialog may offer. Entries pass through normalizeShareDestination
 * on the way in and on the way out, so damaged or outdated data is repaired or dropped instead of
 * reaching the picker. The list builder then merges remembered places with the loaded pages, so
 * that each remembered place shows once.
 */
import { localStore } from '../../core/safeStorage';
import type { ShareDestination, ShareMode, SharePayload, ShareRecoveryChoice } from '../../core/shares/shareTypes';
import { asRecord, type JsonRecord, trimmedText } from '../../shared/json';
import { findByTitle } from '../../shared/titleSearch';

const DEFAULT_KEY = 'talvomindra.nativeShare.defaultDestination';
const RECENT_KEY = 'talvomindra.nativeShare.recentDestinations';
const RECENT_LIMIT = 3;

export const ROOT_DESTINATION: ShareDestination = { id: 'root', type: 'root', title: 'Workspace root' };

interface ModeOption {
  id: ShareMode;
  label: string;
  description: string;
}

/**
 * The tuple type demands at least one mode per destination type, so the first option can be read
 * without a check. This table also decides which stored choices are valid.
 */
const MODES: Record<ShareDestination['type'], readonly [ModeOption, ...ModeOption[]]> = {
  root: [{ id: 'new_page', label: 'New page', description: 'Create a page in the workspace root.' }],
  page: [
    { id: 'new_page', label: 'New page inside', description: 'Create a child page under this destination.' },
    {
      id: 'append_to_page',
      label: 'Append to page',
      description: 'Add this share to the bottom of the selected page.',
    },
  ],
  database: [{ id: 'database_row', label: 'Create row', description: 'Add this share as a database row.' }],
};

export const getShareModeOptions = ({ type }: ShareDestination) => MODES[type];

/**
 * Returns null for an entry without an id and for the root, which is added from ROOT_DESTINATION
 * instead. Any type other than "database" becomes "page": { id: "p1", type: "row" } gives a page
 * titled "Untitled".
 */
export function normalizeShareDestination(entry: unknown): ShareDestination | null {
  const { id, type, title } = asRecord(entry);
  if (!trimmedText(id) || id === 'root') return null;
  return {
    id: trimmedText(id),
    type: type === 'database' ? 'database' : 'page',
    title: trimmedText(title) || 'Untitled',
  };
}

/** Each destination once; the first one wins. */
export function distinctDestinations(entries: readonly (ShareDestination | null | undefined)[]): ShareDestination[] {
  // A Map keeps insertion order, so the result follows the order of first appearance.
  const byId = new Map<string, ShareDestination>();
  for (const entry of entries) if (entry && !byId.has(entry.id)) byId.set(entry.id, entry);
  return [...byId.values()];
}

const readByAccount = (key: string): JsonRecord => asRecord(asRecord(localStore.getJson(key)).byAccount);

/**
 * An undefined value means removal. The other accounts' entries are carried over, and the whole
 * key goes once no account has a value left. An empty list is still a value and keeps the key.
 */
function store(key: string, accountId: string, value: unknown): void {
  const byAccount = { ...readByAccount(key), [accountId]: value };
  if (Object.values(byAccount).some((entry) => entry !== undefined)) localStore.setJson(key, { byAccount });
  else localStore.remove(key);
}

export const getDefaultShareDestination = (accountId: string) =>
  normalizeShareDestination(readByAccount(DEFAULT_KEY)[accountId]);

export function setDefaultShareDestination(accountId: string, destination: ShareDestination): void {
  const entry = normalizeShareDestination(destination);
  if (entry) store(DEFAULT_KEY, accountId, entry);
}

export const clearDefaultShareDestination = (accountId: string): void => store(DEFAULT_KEY, accountId, undefined);

/**
 * Duplicates are removed before the cut, so they do not use up one of the three places.
 */
export function getRecentShareDestinations(accountId: string): ShareDestination[] {
  const stored = readByAccount(RECENT_KEY)[accountId];
  return distinctDestinations(Array.isArray(stored) ? stored.map(normalizeShareDestination) : []).slice(
    0,
    RECENT_LIMIT,
  );
}

/**
 * Putting the entry first moves a known place to the front and refreshes its title, because the
 * first one wins. With a, b, c stored, adding b gives b, a, c, and adding d gives d, a, b.
 */
export function addRecentShareDestination(accountId: string, destination: ShareDestination): void {
  const entry = normalizeShareDestination(destination);
  if (entry)
    store(
      RECENT_KEY,
      accountId,
      distinctDestinations([entry, ...getRecentShareDestinations(accountId)]).slice(0, RECENT_LIMIT),
    );
}

/**
 * Returns the remaining list, so a caller need not read storage again.
 */
export function removeRecentShareDestination(accountId: string, destinationId: string): ShareDestination[] {
  const recent = getRecentShareDestinations(accountId).filter(({ id }) => id !== destinationId);
  store(RECENT_KEY, accountId, recent);
  return recent;
}

/** What this user chose for the share before a failed save; null when the stored choice is not theirs or makes no sense. */
export function getValidShareRecoveryChoice(
  { recoveryChoice: choice }: SharePayload,
  userId: string,
): ShareRecoveryChoice | null {
  if (choice?.accountId !== userId || !trimmedText(choice.destination?.id)) return null;
  // The type comes from stored data, so it is checked against the table before being used as an
  // index; an unknown one would make the mode lookup throw. The root id and the root type must
  // come together, and the mode must belong to the type: a page with "database_row" yields null.
  const { id, type } = choice.destination;
  const isValid =
    Object.hasOwn(MODES, type) &&
    (type === 'root') === (id === 'root') &&
    MODES[type].some((mode) => mode.id === choice.mode);
  return isValid ? choice : null;
}

/** The picker's entries: the default, the top level, the remembered places, then all pages, narrowed by the search. */
export function listDestinations(
  pages: readonly ShareDestination[],
  remembered: readonly (ShareDestination | null | undefined)[],
  defaultId: string | undefined,
  search: string,
): ShareDestination[] {
  // A remembered place that is also among the loaded pages is taken from the pages, whose title is
  // the current one.
  const listed = new Set(pages.map(({ id }) => id));
  const extra = distinctDestinations([ROOT_DESTINATION, ...remembered]).filter(({ id }) => !listed.has(id));
  const all = [...extra, ...pages];
  // The default moves to the front and the rest keep their order. With pages p1 and p2, remembered
  // p2 and d9, and p2 as default, the order is p2, root, d9, p1. An undefined default leaves the
  // order as it is.
  const ordered = [...all.filter(({ id }) => id === defaultId), ...all.filter(({ id }) => id !== defaultId)];
  return findByTitle(ordered, search, ({ title }) => title);
}
