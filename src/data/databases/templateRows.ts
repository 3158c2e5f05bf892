import { apiRequest } from '../../core/backend/apiRequest';
import { buildNewRowProperties } from '../../database/engine/rows/rows';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import { runSerially } from '../../shared/runSerially';
import { repeatUnanswered } from '../autosave/reconnect';
import { TemplateService } from '../templates/TemplateService';
import { DatabaseService } from './DatabaseService';

export interface TemplateRowOptions {
  /** The id under which the row is already shown. */
  rowId: string;
  /** Win over the template's values. */
  values: RowProperties;
  /** Fill what the template leaves open. */
  defaults: RowProperties;
  schema: readonly SchemaProperty[];
}

/** Creates a row from a template, with fresh unique ids. It is marked as new for the screen. */
export function createRowFromTemplate(
  databaseId: string,
  templateId: string,
  { rowId, values, defaults, schema }: TemplateRowOptions,
): Promise<DatabaseRow> {
  return runSerially(`numbers ${databaseId}`, async () => {
    const { content: _content, ...created } = await TemplateService.instantiateTemplate(templateId, databaseId, rowId);
    const { localProperties, persistedProperties } = buildNewRowProperties({
      templateProperties: { ...defaults, ...created.properties },
      initialProps: values,
      schema,
      rows: await DatabaseService.findHighestNumbers(databaseId, schema),
    });
    await DatabaseService.updateRowProperties(created.id, {
      properties: persistedProperties,
      revision: created.updated_at,
    });
    return { ...created, properties: localProperties };
  });
}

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
      errorKeys: ['error'],
      fallbackMessage: 'Failed to create rows',
    });
  await repeatUnanswered(send, BATCH_REPEATS);
}
