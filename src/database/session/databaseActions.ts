import { signedInUser } from '../../core/accountCaches';
import type { NamedChange } from '../../core/backend/changeNames';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { momentNow, sendEdits } from '../../data/autosave/editOrigins';
import { saveWhenReachable } from '../../data/autosave/reconnect';
import type { DatabaseBlockUpdate } from '../../data/databases/DatabaseService';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { EditOrigin, JsonRecord, PageRecord } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { normalizeDatabaseAccessConfig } from '../engine/rows/access';
import { extractTextFromRichText, toRichText } from '../engine/values/text';
import type { DatabaseInfoActions } from './actions';
import { cleanDatabaseName, databaseAccessOf, databaseDescriptionOf, databaseNameOf } from './databaseBlock';
import { databaseIdOf } from './databaseId';
import type { HostState, HostStore } from './stores/hostStore';
import type { SchemaStore } from './stores/schemaStore';

interface SaveOptions {
  blockId?: string;
  sent?: JsonRecord;
  /** Of the texts among the changes, what they were made from. */
  origins?: Record<string, EditOrigin>;
}

/** Changes of the database's own name and description. */
export function createDatabaseActions({
  host,
  schema,
  updateDatabaseBlock,
  refreshRows,
  notify,
}: {
  host: HostStore;
  schema: SchemaStore;
  updateDatabaseBlock: (
    id: string,
    values: DatabaseBlockUpdate,
    change: NamedChange,
  ) => Promise<Pick<PageRecord, 'properties' | 'overtaken'>>;
  refreshRows: () => Promise<void>;
  notify: Notifications['showNotification'];
}): DatabaseInfoActions {
  /** Shows the changed keys at once and merges them, or only what is `sent`, into the stored block. */
  async function saveDatabaseBlock(
    changes: JsonRecord,
    failure: string,
    { blockId = host.getState().data.id, sent = changes, origins = {} }: SaveOptions = {},
  ): Promise<boolean> {
    host.setState(({ unsaved }) => ({ unsaved: [...unsaved, changes] }));
    const settle = (state: HostState) => ({ unsaved: state.unsaved.filter((one) => one !== changes) });
    const edits = Object.fromEntries(
      Object.entries(origins).map(([key, origin]) => [key, { origin, value: extractTextFromRichText(changes[key]) }]),
    );
    const update = (change: NamedChange) =>
      sendEdits(edits, (typedOver) => updateDatabaseBlock(blockId, { properties: sent, typedOver }, change));
    const onWait = () =>
      notify({ message: `${failure}. Keep this window open, and your change is saved later.`, type: 'error' });
    try {
      // One after the other, or an earlier change could arrive last.
      const stored = await runSerially(`database ${blockId} ${signedInUser()}`, () =>
        saveWhenReachable(update, onWait),
      );
      // Of a typed text, the words that somebody else has written there meanwhile stay.
      const texts = Object.keys(origins).map((key) => [key, stored.properties[key]]);
      const saved = { ...changes, ...Object.fromEntries(texts) };
      host.setState((state) => ({ ...settle(state), saved: { ...state.saved, ...saved } }));
      const { onChange, data: block } = host.getState();
      const properties = asRecord(block.properties);
      const metadata = { ...asRecord(properties.metadata), ...asRecord(saved.metadata) };
      onChange?.({
        ...block,
        properties: { ...properties, ...saved, ...(saved.metadata !== undefined && { metadata }) },
      });
      return true;
    } catch (error) {
      logger.error(failure, error);
      host.setState(settle);
      notify({ message: failure, type: 'error' });
      return false;
    }
  }

  /** All edits of a text share one until they are saved: what others write meanwhile does not show below them. */
  const origins = new Map<string, EditOrigin>();

  function saveText(key: 'title' | 'description', value: unknown, textOf: (state: HostState) => string) {
    const state = host.getState();
    const known = state.unsaved.some((changes) => key in changes) ? origins.get(key) : undefined;
    const origin = known ?? { from: textOf(state), sent: [], name: key };
    origin.editedAt = momentNow();
    origins.set(key, origin);
    return saveDatabaseBlock({ [key]: value }, `Failed to update database ${key}`, { origins: { [key]: origin } });
  }

  return {
    saveDatabaseTitle: (text) => saveText('title', toRichText(cleanDatabaseName(text)), databaseNameOf),

    async saveDatabaseDescription(text) {
      const description = text.trim();
      if (description === databaseDescriptionOf(host.getState())) return true;
      return saveText('description', description, databaseDescriptionOf);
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
      const isSaved = await saveDatabaseBlock({ metadata }, 'Could not save database access. Reload and try again.', {
        // Access belongs to the database, also when it is changed in a block that only links to it.
        blockId: databaseIdOf(host.getState().data),
        sent: { metadata: { database_access: Object.fromEntries(changed) } },
      });
      if (!isSaved) return false;
      notify({ message: 'Database access updated', type: 'success' });
      // The server sends only the rows that the access allows, so those that it hid are not here yet.
      void refreshRows().catch((error: unknown) => logger.error('Error refreshing database rows:', error));
      return true;
    },
  };
}
