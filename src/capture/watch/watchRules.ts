/*
 * Decides what a report from the watch means to the user, without calling the backend. A deduper
 * lets a report through once, a second function turns it into notices, and a third builds a
 * substitute row for a saved task. The deduper is the one part with state: its last key in memory,
 * and a record of seen keys with their times in storage.
 */
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { localStore, type SafeStorage } from '../../core/safeStorage';
import { toRichText } from '../../database/engine/values/text';
import type { WearRecordingStatus } from '../../platform/mobile';
import type { DatabaseRow } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';

const SEEN_KEY = 'talvomindra.watchStatusNotifications.seen';

/** The companion repeats its last status, also after a restart of the app. */
export function createWatchStatusDeduper(
  storage: Pick<SafeStorage, 'getJson' | 'setJson'> = localStore,
  now = Date.now,
  ttlMs = 30 * 60_000,
) {
  // Stops direct repeats for as long as this deduper lives, even past the time limit; the stored
  // record serves those that come after a restart.
  let lastKey: string | null = null;
  return {
    shouldHandle(report: WearRecordingStatus | null | undefined): boolean {
      if (report?.available !== true) return false;
      const { status, message, lastPageId, lastDatabaseId, taskTitle, lastAccountId, queuedCount } = report;
      // A missing count and a count of 0 give the same key. A queue that grows from 2 to 3 gives a
      // new one and is reported again.
      const key = [status, message, lastPageId, lastDatabaseId, taskTitle, lastAccountId, queuedCount || 0].join(':');
      if (key === lastKey) return false;
      lastKey = key;
      // Expired entries are left out here and so vanish at the next write, which keeps the record
      // small. A repeat does not renew its time: seen at minute 0 and again at 20, a key is new to
      // a fresh deduper at minute 31.
      const seen = Object.entries(asRecord(storage.getJson(SEEN_KEY))).filter(
        ([, time]) => typeof time === 'number' && now() - time <= ttlMs,
      );
      if (seen.some(([seenKey]) => seenKey === key)) return false;
      storage.setJson(SEEN_KEY, { ...Object.fromEntries(seen), [key]: now() });
      return true;
    },
  };
}

/** What the user is told of a status; `ownIds` are the ids by which the watch may know the signed-in account. */
export function describeWatchStatus(
  { status, message, lastAccountId, queuedCount = 0 }: WearRecordingStatus,
  ownIds: readonly string[],
): TextNotice[] {
  if (status === 'recording') return [{ type: 'info', message: 'Watch recording is active.', duration: 3500 }];
  if (status === 'saved') {
    const saved: TextNotice = { type: 'success', message: message || 'Watch update saved.', duration: 4500 };
    const accountId = lastAccountId?.trim();
    // A report that names no account is taken as the user's own.
    if (!accountId || ownIds.includes(accountId)) return [saved];
    return [
      { type: 'warning', message: 'Watch saved a task on another account. Switch accounts to see it.', duration: 6500 },
      saved,
    ];
  }
  // Waiting recordings go before an error: status 'error' with a count of 2 tells of 2 recordings
  // waiting. Status 'queued' without a count is told as 1.
  if (status === 'queued' || queuedCount > 0) {
    const count = queuedCount || 1;
    return [
      {
        type: 'warning',
        message: `${count} watch recording${count === 1 ? '' : 's'} waiting to upload.`,
        duration: 6000,
      },
    ];
  }
  return status === 'error'
    ? [{ type: 'error', message: message || 'Watch recorder needs attention.', duration: 6000 }]
    : [];
}

/** Stands in for a task that the watch saved and that cannot be loaded yet. */
export function buildWatchTaskRow(
  taskRowId: string,
  databaseId: string,
  taskTitle: string,
): DatabaseRow & { title: string } {
  return {
    id: taskRowId,
    type: 'database_row',
    database_id: databaseId,
    parent_id: databaseId,
    properties: taskTitle ? { title: toRichText(taskTitle), Name: taskTitle } : {},
    title: taskTitle || 'Task',
  };
}
