import { dequal } from 'dequal';
import type { DatabaseOperations } from '../../data/databases/databaseOperations';
import type { SchemaProperty } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { keepSnapshot } from './rows/rowQuery';
import type { SchemaStore } from './stores/schemaStore';

export interface SchemaLoader {
  /** Loads the properties into the store; gives nothing when that fails. */
  loadDatabaseProperties(): Promise<readonly SchemaProperty[] | undefined>;
  /** The properties, once the first load has ended. */
  loadedSchema(): Promise<readonly SchemaProperty[]>;
  /** Saves a change that is shown already. No answer that may lack it is shown. */
  saveProperties<Result>(save: () => Promise<Result>): Promise<Result>;
}

export function createSchemaLoader({
  databaseId,
  schema,
  operations,
}: {
  databaseId: string;
  schema: SchemaStore;
  operations: () => Pick<DatabaseOperations, 'loadProperties'>;
}): SchemaLoader {
  let firstLoad: Promise<unknown> | undefined;
  const saving = new Set<Promise<unknown>>();
  let savedCount = 0;

  async function load(): Promise<readonly SchemaProperty[] | undefined> {
    try {
      while (saving.size > 0) await Promise.allSettled(saving);
      const before = schema.getState().properties;
      const asked = savedCount;
      const loaded = await operations().loadProperties(databaseId);
      if (asked !== savedCount) return load();
      // A local edit made during the request is newer than the response.
      if (schema.getState().properties !== before) return schema.getState().properties;
      if (!dequal(before, loaded)) schema.setProperties(loaded);
      keepSnapshot(databaseId, { properties: loaded });
      return loaded;
    } catch (error) {
      logger.error('Error loading properties:', error);
      schema.setState({ error: errorText(error, 'They could not be loaded.') });
      return undefined;
    }
  }

  return {
    async saveProperties(save) {
      const result = save();
      saving.add(result);
      try {
        return await result;
      } finally {
        saving.delete(result);
        savedCount += 1;
      }
    },
    loadDatabaseProperties() {
      const loading = load();
      firstLoad ??= loading;
      return loading;
    },
    async loadedSchema() {
      await firstLoad;
      return schema.getState().properties;
    },
  };
}
