/*
 * Stores where the rows of databases stand. It first reads the positions that the server holds,
 * drops the rows that are already in place, and writes the others in batches. The batches run side
 * by side, so when one fails, others may already be stored.
 */
import { ApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { nameHeader } from '../../core/backend/changeNames';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import type { BlockRecord } from '../../shared/records';
import { makeOnce } from '../autosave/reconnect';

export interface RowAuthor {
  userId?: string | null;
  now?: string;
}

export interface RowPosition {
  id?: string | null;
  position?: number | null;
}

const ROWS_PER_REQUEST = 200;

/** The status tells a server that is away from one that refuses. */
export const withStatus = ({ message, code }: { message: string; code?: string }, status = 0) =>
  new ApiError(message, status, code);

type PlacedRow = Pick<BlockRecord, 'id' | 'database_id' | 'position'>;

async function readPositions(ids: readonly string[]): Promise<PlacedRow[]> {
  const { data, error, status } = await BackendClient.from<PlacedRow>('blocks')
    .select('id,database_id,position')
    .in('id', ids)
    .eq('type', 'database_row');
  if (error) throw withStatus(error, status);
  return data ?? [];
}

/** Saves row positions in one batch, writing only those that changed. */
export async function storeRowPositions(
  positions: readonly RowPosition[],
  { userId = null, now = new Date().toISOString() }: RowAuthor = {},
): Promise<void> {
  // An id given twice keeps its last position; entries without an id or a finite number are
  // skipped.
  const wanted = new Map<string, number>();
  for (const { id, position } of positions) {
    if (id && typeof position === 'number' && Number.isFinite(position)) wanted.set(id, position);
  }
  const stored = await Promise.all(chunksOf([...wanted.keys()], IDS_PER_REQUEST).map(readPositions));
  // Ids that the read did not find drop out here too. With a stored at 1 and b at 2, wanting a at
  // 1 and b at 3 writes only b.
  const moved = stored.flat().filter((row) => row.position !== wanted.get(row.id));
  await Promise.all(
    chunksOf(moved, ROWS_PER_REQUEST).map((rows) =>
      makeOnce(async (change) => {
        const { error, status } = await BackendClient.from('blocks')
          .upsert(
            rows.map(({ id, database_id }) => ({
              id,
              type: 'database_row',
              database_id,
              position: wanted.get(id),
              updated_at: now,
              last_edited_by: userId,
            })),
          )
          .setHeader(...nameHeader(change))
          .select('id');
        // The client returns an error as a value, so it must be thrown for `makeOnce` to notice
        // the failure.
        if (error) throw withStatus(error, status);
      }),
    ),
  );
}
