import { ApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import type { AuthSession } from '../../core/backend/types';
import { persistPendingShare } from '../../core/shares/pendingShare';
import type { ShareDestination, ShareMode, SharePayload, ShareSaveOperation } from '../../core/shares/shareTypes';
import { getNativeShareSaveCapabilities } from '../../data/pages/pageSharing';
import { generateUuid } from '../../shared/ids';
import type { JsonRecord } from '../../shared/json';
import { withSaveTimeout } from './sharedUploads';
import { buildShareFingerprint } from './shareFingerprint';

export type PreparedShare = SharePayload & { saveOperation: ShareSaveOperation };

const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
export const SHARE_NOT_KEPT = 'Could not keep this share safe for retry. Free some device storage and try again.';
/** Answers after which the record may exist all the same. */
const UNCERTAIN_STATUSES = [408, 409, 425, 429];

export async function ensureShareSession(share: SharePayload): Promise<AuthSession> {
  const { data, error } = await withSaveTimeout(BackendClient.auth.ensureFreshSession(), 'Session check', share);
  if (!error && data.session?.access_token) return data.session;
  throw new Error('Authentication expired. Switch accounts or sign in again to finish saving this share.');
}

/** The share with the operation of this save, stored on the device before anything is sent. */
export async function prepareShareSaveOperation(
  share: SharePayload,
  accountId: string,
  destination: ShareDestination,
  mode: ShareMode,
): Promise<PreparedShare> {
  const context: ShareSaveOperation['context'] = {
    accountId,
    kind: destination.type === 'database' ? 'row' : mode === 'append_to_page' ? 'append' : 'page',
    targetId: destination.type === 'root' ? null : destination.id,
    fingerprint: buildShareFingerprint(share),
  };
  const held = share.saveOperation;
  if (held && (held.version !== 1 || !UUID.test(held.id) || !['preparing', 'writing'].includes(held.phase))) {
    throw new Error(
      'The saved retry information is invalid. Cancel this share and share it again from the source app.',
    );
  }
  const isSameSave = JSON.stringify(held?.context) === JSON.stringify(context);
  if (held?.phase === 'writing' && !isSameSave) {
    throw new Error(
      'The previous save may have completed. Retry with its original account, destination, and title to check that save before starting another.',
    );
  }
  const saveOperation: ShareSaveOperation =
    held && isSameSave ? held : { version: 1, id: generateUuid(), context, phase: 'preparing' };
  const prepared = { ...share, saveOperation };
  if (await persistPendingShare(prepared)) return prepared;
  throw new Error(SHARE_NOT_KEPT);
}

/** Whether a failed write surely stored nothing: the server refused it, or our own checks did before sending. */
function isDefiniteRefusal(error: unknown): boolean {
  if (error instanceof ApiError) return error.status < 500 && !UNCERTAIN_STATUSES.includes(error.status);
  // Network failures and timeouts have types of their own.
  return error instanceof Error && error.name === 'Error';
}

interface SaveSteps<Saved> {
  prepare(userId: string): Promise<JsonRecord>;
  write(body: JsonRecord, userId: string): Promise<Saved>;
}

/** Builds the body once and sends it; a retry sends the same body under the same id, so the share is stored once. */
export async function runShareSaveOperation<Saved>(
  share: PreparedShare,
  { prepare, write }: SaveSteps<Saved>,
): Promise<Saved> {
  const operation = share.saveOperation;
  const userId = (await ensureShareSession(share)).user.id;
  if (operation.context.accountId !== userId) {
    throw new Error(
      'The saved share belongs to a different account or destination. Restore the original choice before retrying.',
    );
  }
  const capabilities = await getNativeShareSaveCapabilities();
  if (capabilities.create_request_replay !== true || capabilities.conditional_content_update !== true) {
    throw new Error('TalvoMindra’s share-saving service needs an update. Please try again later.');
  }
  operation.prepared ??= {
    ...(await prepare(userId)),
    ...(operation.context.kind !== 'append' && { request_id: operation.id }),
  };

  const phaseBefore = operation.phase;
  operation.phase = 'writing';
  try {
    if (!(await persistPendingShare(share)))
      throw new Error('Could not keep this save safe for retry. Free some device storage and try again.');
    return await write(operation.prepared, userId);
  } catch (error) {
    // After a refusal the user may choose another destination, unless an earlier attempt may have gone through.
    if (isDefiniteRefusal(error)) operation.phase = phaseBefore;
    throw error;
  }
}
