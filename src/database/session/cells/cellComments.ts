/*
 * Keeps the number of open comment threads per cell in the comment store, for the first rows on
 * display. A change in the display, schema or view store runs `update`, which turns the shown rows
 * and columns into a key and, when that key is new, schedules `load`. `latestKey` ties the two
 * together: an answer whose key is no longer the latest is dropped. The caller asks for a fresh
 * count with `recount` and ends everything with `stop`.
 */
import { logger } from '../../../shared/logger';
import { getShownIds } from '../../engine/layouts/shownProperties';
import { buildCellCommentBlockId } from '../../engine/rows/cellState';
import type { CommentStore } from '../stores/commentStore';
import type { DisplayStore } from '../stores/displayStore';
import type { SchemaStore } from '../stores/schemaStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';

const COMMENT_COUNT_ROW_LIMIT = 25;
/** Delayed so that the request does not compete with loading the rows. */
const DELAY_MS = 400;
/** The rows are refreshed as often as every 5 seconds, which would be too many requests. */
const RECOUNT_MS = 25_000;

/** Counts the open comments of the first rows, and again whenever other rows or columns are shown. */
export function watchCellComments({
  databaseId,
  display,
  schema,
  views,
  comments,
  countOpenThreads,
}: {
  databaseId: string;
  display: DisplayStore;
  schema: SchemaStore;
  views: ViewStore;
  comments: CommentStore;
  countOpenThreads: (rowIds: readonly string[]) => Promise<Record<string, number>>;
}): { stop: () => void; recount: () => void } {
  let latestKey = '';
  let countedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function load(requestKey: string, rowIds: readonly string[], propertyIds: readonly string[]): Promise<void> {
    let found: Record<string, number>;
    try {
      found = await countOpenThreads(rowIds);
    } catch (error) {
      // The old counts stay. `latestKey` stays too, so the same cells are asked for again only
      // through `recount` or after the key has changed.
      return logger.warn('[NotionDatabase] Failed to load database cell comment counts:', error);
    }
    if (requestKey !== latestKey) return;
    const counts: Record<string, number> = {};
    for (const rowId of rowIds) {
      for (const propertyId of propertyIds) {
        const blockId = buildCellCommentBlockId({ databaseId, rowId, propertyId });
        // A cell missing from the answer gets 0, which clears a count left from before its threads
        // were closed.
        counts[blockId] = found[blockId] ?? 0;
      }
    }
    const before = comments.getState().counts;
    // A cell without an entry counts as 0, so an answer of zeros for new cells does not wake the
    // store's subscribers.
    if (Object.entries(counts).some(([id, count]) => (before?.[id] ?? 0) !== count)) {
      comments.setState({ counts: { ...before, ...counts } });
    }
  }

  const update = () => {
    const { properties, byId } = schema.getState();
    const propertyIds = getShownIds(properties, currentViewOf(views.getState())).filter(
      (id) => byId.get(id)?.property_type !== 'title',
    );
    const rowIds: string[] = [];
    for (const entry of display.getState().entries) {
      if (rowIds.length === COMMENT_COUNT_ROW_LIMIT) break;
      if (entry.kind === 'row') rowIds.push(entry.id);
    }
    const requestKey = JSON.stringify([rowIds, propertyIds]);
    if (requestKey === latestKey) return;
    latestKey = requestKey;
    countedAt = Date.now();
    // Cancelled even when nothing is left to count, or the request for the previous rows would
    // still go out.
    clearTimeout(timer);
    if (rowIds.length > 0 && propertyIds.length > 0) {
      timer = setTimeout(() => void load(requestKey, rowIds, propertyIds), DELAY_MS);
    }
  };

  update();
  const stops = [display, schema, views].map((source) => source.subscribe(update));
  return {
    stop() {
      // No request has an empty key, so an answer still on its way is ignored, and a later
      // `recount` returns at once.
      latestKey = '';
      clearTimeout(timer);
      for (const stop of stops) stop();
    },
    /** Picks up comments written elsewhere. */
    recount() {
      if (latestKey === '' || Date.now() - countedAt < RECOUNT_MS) return;
      latestKey = '';
      update();
    },
  };
}
