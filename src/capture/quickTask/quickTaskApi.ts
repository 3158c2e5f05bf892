import { ApiError, apiFetch } from '../../core/backend/apiRequest';
import { createWithId } from '../../data/createWithId';
import { deviceTimeZone } from '../../platform/deviceZone';
import { asRecord, firstText, type JsonRecord } from '../../shared/json';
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

export function buildQuickTaskRequest(input: QuickTaskInput): QuickTaskRequest {
  return {
    text: input.text ?? '',
    timezone: input.timezone || deviceTimeZone(),
    reference_at: input.referenceAt || new Date().toISOString(),
    parsed: input.parsed,
    database_id: input.databaseId || null,
  };
}

export async function readQuickTaskError(reply: Response): Promise<string> {
  const body = asRecord(
    await reply
      .clone()
      .json()
      .catch(() => null),
  );
  const text = firstText(body.error, body.message) ?? (await reply.text().catch(() => '')).trim();
  return text || `Quick Task request failed with status ${reply.status}`;
}

async function request<Reply>(path: string, body?: QuickTaskRequest): Promise<Reply> {
  const reply = await apiFetch(`/v1/tasks/${path}`, { method: body ? 'POST' : 'GET', body });
  if (!reply.ok) throw new ApiError(await readQuickTaskError(reply), reply.status);
  return reply.json();
}

export const previewQuickTask = (input: QuickTaskInput) =>
  request<QuickTaskPreview>('from-natural-language/preview', buildQuickTaskRequest(input));

export const createQuickTask = (input: QuickTaskInput) =>
  createWithId('quick task', input, (request_id) =>
    request<QuickTaskCreation>('from-natural-language', { ...buildQuickTaskRequest(input), request_id }),
  );

export const getQuickTaskDatabaseOptions = () => request<QuickTaskDatabaseOptions>('database-options');
