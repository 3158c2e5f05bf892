/*
 * Hands the signed-in accounts, the open page and the Quick Task settings to the watch through the
 * Android shell, and passes on the watch's status. A sync first settles the session and user, then
 * builds the list of accounts, then sends everything in one call. Other platforms get a harmless
 * answer without the shell being loaded. The calls for clearing and for the status also cope with
 * a shell that lacks them.
 */
import { mobileShell, type WearAccount, type WearRecordingStatus } from '../platform/mobile';
import { mobilePlatform } from '../platform/shells';
import type { StopListening } from '../platform/types';
import { asRecord, firstText } from '../shared/json';
import { BackendClient } from './backend/BackendClient';
import type { AuthSession, AuthUser, RememberedAccountUser } from './backend/types';
import { resolveApiBaseUrl } from './config';

/** What the watch needs to know of the open page and the Quick Task settings. */
export interface WearRecordingContext {
  contextTitle?: string;
  contextPageId?: string;
  quickTaskSkipPreview?: boolean;
  quickTaskDatabaseId?: string;
}

const skipped = 'not_android_native';
const isAndroid = () => mobilePlatform() === 'android';
const isUnimplemented = (error: unknown) => asRecord(error).code === 'UNIMPLEMENTED';

/**
 * The first of the three that is not empty. The current account must get its id from here
 * everywhere, or the watch could not match it with its entry in the list.
 */
export const wearAccountId = (user: AuthUser): string => user.providerSubject || user.sub || user.id;

/**
 * The order of the places matters: the user's own fields come before the profile's, and the email
 * stands in for a name only when there is no other. For the picture, the app's metadata comes
 * last.
 */
function describeUser(user: AuthUser | RememberedAccountUser) {
  const own = asRecord(user);
  const [profile, app] = [asRecord(own.user_metadata), asRecord(own.app_metadata)];
  return {
    email: user.email ?? '',
    displayName: firstText(own.name, own.full_name, profile.name, profile.full_name, own.email) ?? '',
    avatarUrl: firstText(...[own, profile, app].flatMap((place) => [place.avatar_url, place.picture])) ?? '',
  };
}

export async function buildCompanionAccounts(
  session: AuthSession,
  user: AuthUser,
  { contextTitle = '', contextPageId = '' }: WearRecordingContext,
): Promise<WearAccount[]> {
  const currentId = wearAccountId(user);
  // Keyed by account id: adding an id again replaces the entry but keeps its place, so the current
  // account stays first.
  const entries = new Map<string, WearAccount>();
  const add = (accountId: string, userId: string, owner: AuthUser | RememberedAccountUser, authToken: string) => {
    const isCurrent = accountId === currentId;
    entries.set(accountId, {
      accountId,
      userId,
      ...describeUser(owner),
      authToken,
      contextTitle,
      contextPageId,
      isCurrent,
    });
  };
  // Added before the remembered accounts are asked for, so the list holds the current one even if
  // none come back.
  add(currentId, user.id, user, session.access_token);
  const { data } = await BackendClient.auth.getRememberedAccounts({ includeTokens: true, refreshTokens: true });
  for (const { accountId, user: remembered, token } of data?.accounts ?? []) {
    // An entry without an id or an access token is left out.
    if (!accountId || !token?.access_token) continue;
    // For a current user with id "u1" and provider subject "g7", a remembered "u1" is filed under
    // "g7" and replaces the first entry, token included. Under "u1" it would be a second one.
    const userId = remembered.id || remembered.sub || accountId;
    // The device remembers accounts by user id, the watch by provider subject: the current one must not appear twice.
    add(userId === user.id ? currentId : accountId, userId, remembered, token.access_token);
  }
  return [...entries.values()];
}

export async function syncWearCompanionContext(context: WearRecordingContext): Promise<unknown> {
  if (!isAndroid()) return { synced: false, skipped };
  const { auth } = BackendClient;
  // A refreshed session is preferred; the one already held is the fallback. The user is fetched
  // separately only if the session carries none.
  const session = (await auth.ensureFreshSession()).data.session ?? (await auth.getSession()).data.session;
  const user = session?.user ?? (await auth.getUser()).data.user;
  // Nothing is sent to the watch without both a token and a user id.
  if (!session?.access_token || !user?.id) throw new Error('User not authenticated');
  const accounts = await buildCompanionAccounts(session, user, context);
  return (await mobileShell()).syncWearContext({
    apiUrl: resolveApiBaseUrl(),
    authToken: session.access_token,
    accountId: wearAccountId(user),
    userId: user.id,
    contextTitle: context.contextTitle ?? '',
    contextPageId: context.contextPageId ?? '',
    quickTaskSkipPreview: Boolean(context.quickTaskSkipPreview),
    quickTaskDatabaseId: context.quickTaskDatabaseId ?? '',
    accounts,
  });
}

/** The plugin's answer; `fallback` in an older shell whose plugin lacks the operation. */
async function unlessMissing<Result>(call: Promise<Result>, fallback: Result): Promise<Result> {
  try {
    // The await has to be inside the try: returning the bare promise would let its rejection pass
    // by the catch.
    return await call;
  } catch (error) {
    // Only the code UNIMPLEMENTED counts as missing; other failures reach the caller.
    if (isUnimplemented(error)) return fallback;
    throw error;
  }
}

export async function clearWearQuickTaskContext(): Promise<unknown> {
  // The same answer serves other platforms and an Android shell without the operation.
  const notCleared = { cleared: false, skipped };
  if (!isAndroid()) return notCleared;
  return unlessMissing<unknown>((await mobileShell()).clearWearQuickTaskContext(), notCleared);
}

export async function getWearCompanionStatus(): Promise<WearRecordingStatus> {
  if (!isAndroid()) return { available: false, skipped };
  // Has a reason of its own, so a caller can tell an older shell from a platform without the
  // watch.
  const missing = { available: false, skipped: 'native_plugin_missing_status' };
  return unlessMissing((await mobileShell()).getWearStatus(), missing);
}

export async function onWearCompanionStatusChanged(
  handler: (status: WearRecordingStatus) => void,
): Promise<StopListening> {
  // The caller gets a function to call in either case, so stopping needs no check of the platform.
  if (!isAndroid()) return () => {};
  return unlessMissing((await mobileShell()).onWearStatus(handler), () => {});
}
