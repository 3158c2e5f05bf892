/*
 * Calls the backend's functions for the admin area and checks the reports they return, so a caller
 * gets one of the expected shape or an error with a sentence to show. Each exported function runs
 * its work in `explained`; inside, `adminCall` requires a session and throws what went wrong. A
 * report that fails its check takes the same way out as a failed request: it is logged, then
 * thrown again with its sentence.
 */
import { BackendClient } from '../core/backend/BackendClient';
import { makeOnce } from '../data/autosave/reconnect';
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

interface FailureTexts {
  /** For a failure that carries no sentence of its own. */
  fallback: string;
  /** The headings in the log: of the failure, and of a failed reply that is no JSON. */
  log: string;
  unreadableLog?: string;
}

/** The sentence in a function's failed reply, else the error's own. */
async function functionErrorMessage(
  error: unknown,
  { fallback, unreadableLog = 'Failed to parse error body:' }: FailureTexts,
): Promise<string> {
  const ownMessage = errorText(error, fallback);
  // Only an error that carries a `Response` as its context has a reply to read; others keep their
  // own message.
  const reply = error instanceof Error && 'context' in error ? error.context : null;
  if (!(reply instanceof Response)) return ownMessage;
  try {
    // A body can be read only once, so the clone leaves the original readable for others who hold
    // the error.
    const body = asRecord(await reply.clone().json());
    return nonEmptyText(body.error) ?? nonEmptyText(body.message) ?? ownMessage;
  } catch (failure) {
    logger.error(unreadableLog, failure);
    return ownMessage;
  }
}

/** Logs a failure of the work and throws it again with the sentence to show. */
async function explained<Result>(texts: FailureTexts, work: () => Promise<Result>): Promise<Result> {
  try {
    // Without `await`, a rejection of the work would bypass the `catch` below.
    return await work();
  } catch (error) {
    logger.error(texts.log, error);
    // The new error has only the sentence; the original, with its trace and context, goes to the
    // log.
    throw new Error(await functionErrorMessage(error, texts));
  }
}

async function adminCall(name: string, body?: JsonRecord): Promise<unknown> {
  // Looked up first, so nothing is sent without a session.
  const { data: auth } = await BackendClient.auth.getSession();
  if (!auth.session) throw new Error('Not authenticated');
  const { data, error } = await BackendClient.functions.invoke(name, { body });
  // Without a reply, the context is the network's own failure.
  if (error) throw asRecord(error).context instanceof TypeError ? asRecord(error).context : error;
  return data;
}

export function readAdminReport(): Promise<AdminReport> {
  return explained({ fallback: 'Failed to load the summary', log: 'Admin summary read failed:' }, async () => {
    const reply = await adminCall(ADMIN_OPERATIONS, { action: 'report-admin' });
    if (!isAdminReport(reply)) throw new Error('Incompatible TalvoMindra Admin report');
    return reply;
  });
}

export function listUsers(): Promise<AdminUserEntry[]> {
  return explained({ fallback: 'Failed to load users', log: 'Users fetch error details:' }, async () => {
    // A reply without an array of users counts as an empty list, not as a failure.
    const { users } = asRecord(await adminCall(ADMIN_OPERATIONS, { action: 'list-users' }));
    return Array.isArray(users) ? users : [];
  });
}

export function updateRole(targetUserId: string, newRole: 'admin' | 'user'): Promise<unknown> {
  // `explained` is the outer one, so it logs only the failure that finally comes out of
  // `makeOnce`.
  return explained({ fallback: 'Failed to change the role', log: 'Role update error:' }, () =>
    makeOnce(() => adminCall(ADMIN_OPERATIONS, { action: 'update-role', targetUserId, newRole })),
  );
}

export function readGrowthReport(range: GrowthRange): Promise<GrowthReport> {
  const fallback = 'The persisted analytics query could not be completed.';
  return explained({ fallback, log: 'Growth report read failed:' }, async () => {
    const reply = await adminCall(ADMIN_OPERATIONS, { action: 'report-growth', range });
    // A well-formed report of another range is refused as well, or its figures would pass for
    // those of the range asked for.
    if (isGrowthReport(reply) && reply.range === range) return reply;
    throw new Error(
      'Growth report returned an incompatible app or range. Try again after the app reporting service is updated.',
    );
  });
}

const HEALTH_FAILURE: FailureTexts = {
  fallback: 'Failed to fetch health status',
  log: 'Health fetch error details:',
  unreadableLog: 'Failed to parse health error body:',
};

export function readHealthReport(): Promise<SystemHealthReport> {
  return explained(HEALTH_FAILURE, async () => {
    // Goes to a function of its own, so it needs no `action` in a body.
    const reply = await adminCall(SYSTEM_HEALTH);
    if (isHealthReport(reply)) return reply;
    throw new Error('Health service returned an invalid response. Try again or inspect the Edge Function logs.');
  });
}
