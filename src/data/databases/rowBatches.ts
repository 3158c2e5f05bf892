import { apiRequest } from '../../core/backend/apiRequest';
import type { RowProperties } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import { repeatUnanswered } from '../autosave/reconnect';

/** A merge that breaks off leaves a part of its file behind, so it waits out a short loss of the connection. */
const BATCH_REPEATS = 5;

/** Creates many rows in one request, in their order. The server numbers their unique ids. */
export async function createRowBatch(
  databaseId: string,
  batch: { rows: readonly RowProperties[]; defaults: RowProperties; templateId: string | null },
): Promise<void> {
  const body = { request_id: generateUuid(), databaseId, ...batch };
  const send = () =>
    apiRequest('/v1/database-rows', {
      method: 'POST',
      body,
      isRepeatable: true,
      fallbackMessage: 'Failed to create rows',
    });
  await repeatUnanswered(send, BATCH_REPEATS);
}
