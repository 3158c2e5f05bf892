import { BackendClient } from '../core/backend/BackendClient';
import {
  ADMIN_OPERATIONS,
  type AdminReport,
  type AdminUserEntry,
  type GrowthRange,
  type GrowthReport,
  isAdminReport,
  isGrowthReport,
  isHealthReport,
  SYSTEM_HEALTH,
  type SystemHealthReport,
} from '../shared/adminReports';
import { errorText } from '../shared/errorText';
import { asRecord, type JsonRecord, nonEmptyText } from '../shared/json';
import { logger } from '../shared/logger';

/** The sentence in a function's failed reply, else the error's own. */
async function functionErrorMessage(error: object, fallback: string): Promise<string> {
  const reply = 'context' in error ? error.context : null;
  if (!(reply instanceof Response)) return errorText(reply, errorText(error, fallback));
  try {
    const body = asRecord(await reply.clone().json());
    return nonEmptyText(body.error) ?? nonEmptyText(body.message) ?? errorText(error, fallback);
  } catch (failure) {
    logger.error('Failed to parse error body:', failure);
    return errorText(error, fallback);
  }
}

async function adminCall(name: string, body: JsonRecord | undefined, fallback: string): Promise<unknown> {
  const { data: auth } = await BackendClient.auth.getSession();
  if (!auth.session) throw new Error('Not authenticated');
  const { data, error } = await BackendClient.functions.invoke(name, { body });
  if (!error) return data;
  logger.error(fallback, error);
  throw new Error(await functionErrorMessage(error, fallback));
}

export async function readAdminReport(): Promise<AdminReport> {
  const reply = await adminCall(ADMIN_OPERATIONS, { action: 'report-admin' }, 'Admin summary read failed');
  if (!isAdminReport(reply)) throw new Error('Incompatible TalvoMindra Admin report');
  return reply;
}

export async function listUsers(): Promise<AdminUserEntry[]> {
  const { users } = asRecord(await adminCall(ADMIN_OPERATIONS, { action: 'list-users' }, 'Failed to load users'));
  return Array.isArray(users) ? users : [];
}

export async function updateRole(targetUserId: string, newRole: 'admin' | 'user'): Promise<void> {
  await adminCall(ADMIN_OPERATIONS, { action: 'update-role', targetUserId, newRole }, 'Failed to change the role');
}

export async function readGrowthReport(range: GrowthRange): Promise<GrowthReport> {
  const fallback = 'The persisted analytics query could not be completed.';
  const reply = await adminCall(ADMIN_OPERATIONS, { action: 'report-growth', range }, fallback);
  if (isGrowthReport(reply) && reply.range === range) return reply;
  throw new Error(
    'Growth report returned an incompatible app or range. Try again after the app reporting service is updated.',
  );
}

export async function readHealthReport(): Promise<SystemHealthReport> {
  const reply = await adminCall(SYSTEM_HEALTH, undefined, 'Failed to fetch health status');
  if (isHealthReport(reply)) return reply;
  throw new Error('Health service returned an invalid response. Try again or inspect the Edge Function logs.');
}
