import type { Notifications } from '../../core/notices/NotificationProvider';
import type { DatabaseBlockUpdate } from '../../data/databases/DatabaseService';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { normalizeDatabaseAccessConfig } from '../engine/rows/access';
import { toRichText } from '../engine/values/text';
import type { DatabaseInfoActions } from './actions';
import { cleanDatabaseName, databaseAccessOf, databaseDescriptionOf, databaseIdOf } from './databaseBlock';
import type { HostState, HostStore } from './stores/hostStore';
import type { SchemaStore } from './stores/schemaStore';

/** Changes of the database's own name and description. */
export function createDatabaseActions({
  host,
  schema,
  userId,
  updateDatabaseBlock,
  notify,
}: {
  host: HostStore;
  schema: SchemaStore;
  userId: () => string | null;
  updateDatabaseBlock: (id: string, changes: DatabaseBlockUpdate) => Promise<unknown>;
  notify: Notifications['showNotification'];
}): DatabaseInfoActions {
  /** Shows the changed keys at once and merges them, or only what is `sent`, into the stored block. */
  async function save(
    changes: JsonRecord,
    failure: string,
    { blockId = host.getState().data.id, sent = changes }: { blockId?: string; sent?: JsonRecord } = {},
  ): Promise<boolean> {
    host.setState(({ unsaved }) => ({ unsaved: [...unsaved, changes] }));
    const settle = (state: HostState) => ({ unsaved: state.unsaved.filter((one) => one !== changes) });
    try {
      // One after the other, or an earlier change could arrive last.
      await runSerially(`database ${blockId}`, () =>
        updateDatabaseBlock(blockId, { properties: sent, userId: userId() }),
      );
      host.setState((state) => ({ ...settle(state), saved: { ...state.saved, ...changes } }));
      const { onChange, data: block } = host.getState();
      const properties = asRecord(block.properties);
      const metadata = { ...asRecord(properties.metadata), ...asRecord(changes.metadata) };
      onChange?.({
        ...block,
        properties: { ...properties, ...changes, ...(changes.metadata !== undefined && { metadata }) },
      });
      return true;
    } catch (error) {
      logger.error(failure, error);
      host.setState(settle);
      notify({ message: failure, type: 'error' });
      return false;
    }
  }

  return {
    saveDatabaseTitle: (text) =>
      save({ title: toRichText(cleanDatabaseName(text)) }, 'Failed to update database title'),

    async saveDatabaseDescription(text) {
      const description = text.trim();
      if (description === databaseDescriptionOf(host.getState())) return true;
      return save({ description }, 'Failed to update database description');
    },

    async updateDatabaseAccess(changes) {
      const { properties } = schema.getState();
      const access = normalizeDatabaseAccessConfig(
        { ...databaseAccessOf(host.getState(), properties), ...changes },
        properties,
      );
      const metadata = { ...asRecord(host.getState().saved.metadata), database_access: access };
      // Another window may have changed the others meanwhile.
      const changed = Object.entries(access).filter(([key]) => key in changes);
      const isSaved = await save({ metadata }, 'Could not save database access. Reload and try again.', {
        // Access belongs to the database, also when it is changed in a block that only links to it.
        blockId: databaseIdOf(host.getState().data),
        sent: { metadata: { database_access: Object.fromEntries(changed) } },
      });
      if (isSaved) notify({ message: 'Database access updated', type: 'success' });
      return isSaved;
    },
  };
}
