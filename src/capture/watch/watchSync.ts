/*
 * Links the app and the watch in both directions. Outward, it sends the recording context at once
 * and then on a timer and on each return to the app. Inward, a status passes the deduper, becomes
 * notices and, if a task was saved, puts its row into the open views before the caller's refresh.
 * Both starting functions return a stop function, which has to be called before starting again, or
 * timers and listeners add up.
 */
import type { AuthUser } from '../../core/backend/types';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import {
  getWearCompanionStatus,
  onWearCompanionStatusChanged,
  syncWearCompanionContext,
  type WearRecordingContext,
  wearAccountId,
} from '../../core/wearCompanion';
import { dispatchRowInserted } from '../../data/live/rowSyncEvents';
import { PageService } from '../../data/pages/PageService';
import { clearDatabaseSnapshot } from '../../database/engine/rows/rowSync';
import type { WearRecordingStatus } from '../../platform/mobile';
import { stopWhenReady } from '../../platform/subscriptions';
import { trimmedText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildWatchTaskRow, createWatchStatusDeduper, describeWatchStatus } from './watchRules';

const WEAR_CONTEXT_SYNC_INTERVAL_MS = 900_000;

/** Sends the context now, and again when the app comes back and every 15 minutes, so that the watch's tokens stay fresh. */
export function startWearContextSyncFallback(context: WearRecordingContext): () => void {
  // Handles its own failure, because the listeners and the timer do not wait for the promise and a
  // rejection would go unhandled.
  const syncWearRecordingContextSafely = () =>
    syncWearCompanionContext(context).catch((error: unknown) =>
      logger.warn('Could not sync Wear recording context:', error),
    );
  // While the app is hidden the timer's ticks do nothing; the visibilitychange listener makes up
  // for them on return.
  const syncIfVisible = () => document.visibilityState === 'visible' && syncWearRecordingContextSafely();
  // One signal removes both listeners; the timer has to be cleared separately.
  const listening = new AbortController();
  window.addEventListener('focus', syncWearRecordingContextSafely, { signal: listening.signal });
  document.addEventListener('visibilitychange', syncIfVisible, { signal: listening.signal });
  const timer = setInterval(syncIfVisible, WEAR_CONTEXT_SYNC_INTERVAL_MS);
  void syncWearRecordingContextSafely();
  return () => {
    listening.abort();
    clearInterval(timer);
  };
}

/** Shows the task that the watch saved in the open views of its database. */
export async function syncWatchTaskRow({ lastPageId, lastDatabaseId, taskTitle }: WearRecordingStatus): Promise<void> {
  const [pageId, namedId] = [trimmedText(lastPageId), trimmedText(lastDatabaseId)];
  if (!pageId) return;
  // With a known database, a task that fails to load is shown as a substitute row. Without one
  // there is no view to put it in, so the error goes to the caller.
  const row = await PageService.getPage(pageId).catch((error: unknown) => {
    if (!namedId) throw error;
    return buildWatchTaskRow(pageId, namedId, trimmedText(taskTitle));
  });
  if (row.type !== 'database_row') return;
  // The database named by the watch comes first, then the row's own, then its parent.
  const databaseId = namedId || row.database_id || row.parent_id;
  // The snapshot may lack the new row, so it is dropped before the views hear of the insertion.
  clearDatabaseSnapshot(databaseId);
  dispatchRowInserted(databaseId, row);
}

/** Tells the user what the watch reports, until the returned function is called. */
export function handleWatchStatus(
  user: AuthUser,
  notify: (notice: TextNotice) => void,
  refresh: () => void,
): () => void {
  const deduper = createWatchStatusDeduper();
  // Guards against answers that arrive after the stop, such as the first status read, which cannot
  // be cancelled.
  let isActive = true;
  const handle = (status: WearRecordingStatus) => {
    if (!isActive || !deduper.shouldHandle(status)) return;
    for (const notice of describeWatchStatus(status, [wearAccountId(user), user.id])) notify(notice);
    if (status.status !== 'saved') return;
    // The refresh waits until the row sync has settled and runs after a failure too.
    syncWatchTaskRow(status)
      .catch((error: unknown) => logger.warn('[ProtectedRoutes] Watch quick-task row sync failed:', error))
      .finally(refresh);
  };
  // The first read and the subscription share one handler and one deduper, so a status that
  // arrives by both ways is told once.
  getWearCompanionStatus().then(handle, (error: unknown) =>
    logger.warn('Could not read Wear recording status:', error),
  );
  const stop = stopWhenReady(onWearCompanionStatusChanged(handle), (error) =>
    logger.warn('Could not subscribe to Wear recording status:', error),
  );
  return () => {
    isActive = false;
    stop();
  };
}
