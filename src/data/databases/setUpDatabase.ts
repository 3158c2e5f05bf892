/*
 * Posts a database block's properties and parent to the server's setup route, drops the schema
 * caches of that database, and returns the server's block with properties and views in normalized
 * form.
 */
import { apiRequest } from '../../core/backend/apiRequest';
import { withSystemProperties } from '../../database/engine/rows/rows';
import { normalizeSchemaProperties } from '../../database/engine/values/schema';
import type { BlockRecord, EditorBlock, SchemaProperty } from '../../shared/records';
import { normalizeViewRecord, type ViewRecord } from './DatabaseViewService';
import { invalidateSchemaCaches } from './schemaChanges';

interface SetupReply {
  block: Pick<BlockRecord, 'id' | 'properties'>;
  schemas: SchemaProperty[];
  views: ViewRecord[];
}

/** Has the server give a new database its first properties and view, unless it has them by now. */
export async function setUpDatabase(databaseId: string, { properties, parent_id }: EditorBlock) {
  const path = `/database-schema/${encodeURIComponent(databaseId)}/setup`;
  const body = { properties, parent_id };
  const { block, schemas, views } = await apiRequest<SetupReply>(path, { method: 'POST', body, isRepeatable: true });
  // This waits for the reply, because a schema read before the setup may be cached without the new
  // properties. A failed request throws earlier and leaves the caches as they are.
  invalidateSchemaCaches(databaseId);
  return {
    block,
    properties: withSystemProperties(databaseId, normalizeSchemaProperties(schemas)),
    views: views.map((view) => normalizeViewRecord(view)),
  };
}
