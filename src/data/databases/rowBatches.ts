import { apiRequest } from '../../core/backend/apiRequest';
import type { RowProperties } from '../../shared/databaseTypes';
import { makeOnce } from '../autosave/reconnect';

/** Creates many rows in one request, in their order. The server numbers their unique ids. */
export async function createRowBatch(
  databaseId: string,
  batch: { rows: readonly RowProperties[]; defaults: RowProperties; templateId: string | null },
): Promise<void> {
  await makeOnce((change) =>
    apiRequest('/v1/database-rows', {
      method: 'POST',
      body: { request_id: change.name, databaseId, ...batch },
      change,
      isRepeatable: true,
      fallbackMessage: 'Failed to create rows',
    }),
  );
}
