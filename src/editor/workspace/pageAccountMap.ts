/*
 * Keeps a map in local storage from page id to the account that last opened the page and when.
 * Each write reads the whole map, adds its entry and trims the result to the newest ones.
 */
import { localStore } from '../../core/safeStorage';
import { asRecord } from '../../shared/json';

export const PAGE_ACCOUNT_MAP_KEY = 'talvomindra.pageAccountMap';
export const PAGE_ACCOUNT_MAP_LIMIT = 200;

/**
 * An entry without a usable time counts as 0, so it sorts as the oldest and is dropped first.
 */
const timeOf = (entry: unknown) => Number(asRecord(entry).updatedAt) || 0;

const readPageAccountMap = () => asRecord(localStore.getJson(PAGE_ACCOUNT_MAP_KEY));

function writePageAccountMap(map: Record<string, unknown>): void {
  const newest = Object.entries(map).sort(([, a], [, b]) => timeOf(b) - timeOf(a));
  localStore.setJson(PAGE_ACCOUNT_MAP_KEY, Object.fromEntries(newest.slice(0, PAGE_ACCOUNT_MAP_LIMIT)));
}

/** Remembers on this device which account opened a page last; for the newest pages only. */
export function rememberPageAccount(pageId: string, accountId: string | null): void {
  if (!pageId || !accountId) return;
  writePageAccountMap({ ...readPageAccountMap(), [pageId]: { accountId, updatedAt: Date.now() } });
}

/**
 * Gives null for an unknown page and for a stored entry whose accountId is not a string.
 */
export function getMappedAccountForPage(pageId: string): string | null {
  const { accountId } = asRecord(readPageAccountMap()[pageId]);
  return typeof accountId === 'string' ? accountId : null;
}
