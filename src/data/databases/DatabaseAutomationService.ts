/*
 * Reads and edits automations through the `/database-automations` endpoints. Changes go through
 * `makeOnce`, which supplies the `change` that is sent with the request, and returned automations
 * are normalized before callers see them.
 */
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { type AutomationRun, type DatabaseAutomation, normalizeAutomation } from '../../shared/automationRecords';
import { makeOnce } from '../autosave/reconnect';

interface AutomationReply {
  automation?: Partial<DatabaseAutomation>;
  automations?: Partial<DatabaseAutomation>[];
  runs?: AutomationRun[];
}

async function automationRequest(path: string, options: ApiRequestOptions = {}): Promise<AutomationReply> {
  const reply = await apiRequest<AutomationReply | null>(`/database-automations${path}`, {
    ...options,
    fallbackMessage: (status) => `Database automation request failed with status ${status}`,
  });
  // An empty reply becomes an empty object: lists then read as empty, while `automationOf` throws.
  return reply ?? {};
}

/**
 * Ids are encoded so that a slash or question mark in one cannot alter the path.
 */
const databasePath = (databaseId: string) => `/${encodeURIComponent(databaseId)}`;
const automationPath = (id: string) => `/automation/${encodeURIComponent(id)}`;

function automationOf({ automation }: AutomationReply): DatabaseAutomation {
  if (!automation) throw new Error('The automation was not returned');
  return normalizeAutomation(automation);
}

/** The automations of databases. The server runs them; the client only edits them and reads their runs. */
export const DatabaseAutomationService = {
  listAutomations: async (databaseId: string) =>
    ((await automationRequest(databasePath(databaseId))).automations ?? []).map(normalizeAutomation),
  createAutomation: (databaseId: string, automation: DatabaseAutomation) =>
    makeOnce((change) => {
      // `request_id` comes after the spread, so it replaces a field of that name in the
      // automation.
      const body = { ...automation, request_id: change.name };
      return automationRequest(databasePath(databaseId), { method: 'POST', body, change });
    }).then(automationOf),
  getAutomation: (id: string) => automationRequest(automationPath(id)).then(automationOf),
  /** Changes these fields and no others. */
  updateAutomation: (id: string, body: Partial<DatabaseAutomation>) =>
    makeOnce((change) => automationRequest(automationPath(id), { method: 'PUT', body, change })).then(automationOf),
  // Resolves to true whatever the reply holds; a failed request rejects instead.
  deleteAutomation: (id: string) =>
    makeOnce((change) => automationRequest(automationPath(id), { method: 'DELETE', change })).then(() => true),
  // A reply without `runs` gives an empty list.
  listRuns: async (id: string) => (await automationRequest(`${automationPath(id)}/runs`)).runs ?? [],
};
