/*
 * Sends a sentence to the backend, to be previewed or to become a task. Both build the same body,
 * and one helper makes the request: POST with a body, GET without.
 */
import { apiRequest } from '../../core/backend/apiRequest';
import type { NamedChange } from '../../core/backend/changeNames';
import { makeOnce } from '../../data/autosave/reconnect';
import { deviceTimeZone } from '../../platform/deviceZone';
import type { JsonRecord } from '../../shared/json';
import type {
  QuickTaskCreation,
  QuickTaskDatabaseOptions,
  QuickTaskPreview,
  QuickTaskRequest,
} from '../../shared/quickTask';

interface QuickTaskInput {
  text?: string;
  timezone?: string;
  referenceAt?: string;
  parsed?: JsonRecord | null;
  databaseId?: string | null;
}

/**
 * An empty time zone, time or database id counts as missing and gets its fallback.
 */
export function buildQuickTaskRequest(input: QuickTaskInput): QuickTaskRequest {
  return {
    text: input.text ?? '',
    timezone: input.timezone || deviceTimeZone(),
    reference_at: input.referenceAt || new Date().toISOString(),
    parsed: input.parsed,
    database_id: input.databaseId || null,
  };
}

const request = <Reply>(path: string, body?: QuickTaskRequest, change?: NamedChange): Promise<Reply> =>
  apiRequest(`/v1/tasks/${path}`, {
    method: body ? 'POST' : 'GET',
    body,
    change,
    fallbackMessage: (status, text) => text || `Quick Task request failed with status ${status}`,
  });

export const previewQuickTask = (input: QuickTaskInput) =>
  request<QuickTaskPreview>('from-natural-language/preview', buildQuickTaskRequest(input));

export const createQuickTask = (input: QuickTaskInput) => {
  // Built once, outside the callback, so a repeated attempt keeps its reference time. A task for
  // tomorrow that is sent again after midnight still counts from the day it was written.
  const task = buildQuickTaskRequest(input);
  return makeOnce((change) =>
    request<QuickTaskCreation>('from-natural-language', { ...task, request_id: change.name }, change),
  );
};

export const getQuickTaskDatabaseOptions = () => request<QuickTaskDatabaseOptions>('database-options');
