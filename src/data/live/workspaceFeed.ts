import type { Backend } from '../../core/backend/types';
import type { Logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { createRetryingEventStream } from './eventStream';

/** One changed row, as either of the two live feeds reports it. */
export interface WorkspaceChangeEvent {
  eventType: 'INSERT' | 'UPDATE' | 'DELETE';
  schema?: string;
  table?: string;
  new?: JsonRecord | null;
  record?: JsonRecord | null;
  old?: JsonRecord | null;
  old_record?: JsonRecord | null;
}

export const WORKSPACE_SYNC_FALLBACK_INTERVAL_MS = 60_000;

const APP_SCHEMA = 'talvo_mindra';
const WORKSPACE_TABLES = ['blocks', 'teamspaces', 'database_schemas', 'database_views', 'synced_blocks'];

export interface WorkspaceSubscription {
  event: '*';
  schema: string;
  table: string;
}

export function getWorkspaceRealtimeSubscriptions(): WorkspaceSubscription[] {
  return WORKSPACE_TABLES.map((table) => ({ event: '*', schema: APP_SCHEMA, table }));
}

type FeedLogger = Pick<Logger, 'warn' | 'error' | 'debug'>;

export interface WorkspaceFeedOptions {
  apiOrigin: string;
  getAccessToken: () => Promise<string>;
  logger: FeedLogger;
  onPayload: (change: WorkspaceChangeEvent) => void;
  /** From now on, one of them tells of changes. Those before that, such as during a lost connection, must be asked for. */
  onJoin: (wasLost: boolean) => void;
  platformClient: Pick<Backend, 'channel' | 'removeChannel'>;
  userId: string;
  createEventStream?: typeof createRetryingEventStream;
}

/** The stream stands in for a channel that has not joined for so long. */
const CHANNEL_PATIENCE_MS = 3000;

/**
 * Tells of every changed row of the workspace. While the realtime channel is down, the REST API's event stream tells. It
 * must not stay open beside the channel: a browser has six connections to a server for all of its windows, and each stream
 * holds one, so that a seventh window could load nothing. While one source takes over, a change may arrive twice.
 */
export function subscribeWorkspaceChanges({
  apiOrigin,
  getAccessToken,
  logger,
  onPayload,
  onJoin,
  platformClient,
  userId,
  createEventStream = createRetryingEventStream,
}: WorkspaceFeedOptions): () => void {
  const name = `workspace:${userId}`;
  let stream: ReturnType<typeof createRetryingEventStream> | undefined;
  let isStreaming = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const openStream = () => {
    stream = createEventStream({
      apiOrigin,
      channel: name,
      getAccessToken,
      onEvent: (eventName, payload) => {
        // The server names the payload's form by the event.
        if (eventName === 'postgres_changes') onPayload(payload as WorkspaceChangeEvent);
      },
      onOpen() {
        isStreaming = true;
        onJoin(true);
      },
      onStatus: (status, error) => {
        isStreaming = false;
        if (status === 'CHANNEL_ERROR') {
          logger.warn('[ProtectedRoutes] API realtime workspace channel reconnecting', error);
        }
      },
    });
  };
  const closeStream = () => {
    clearTimeout(timer);
    timer = undefined;
    stream?.unsubscribe();
    stream = undefined;
    isStreaming = false;
  };
  const awaitChannel = () => {
    timer ??= setTimeout(openStream, CHANNEL_PATIENCE_MS);
  };

  let isStopped = false;
  let wasLost = false;
  let channel = platformClient.channel(name);
  for (const subscription of getWorkspaceRealtimeSubscriptions()) {
    channel = channel.on('postgres_changes', subscription, (change) => onPayload(change));
  }
  awaitChannel();
  channel.subscribe((status) => {
    if (status === 'CHANNEL_ERROR') logger.warn('[ProtectedRoutes] Direct realtime workspace channel failed');
    if (isStopped) return;
    if (status === 'SUBSCRIBED') {
      onJoin(wasLost && !isStreaming);
      closeStream();
    } else awaitChannel();
    wasLost = status !== 'SUBSCRIBED';
  });

  return () => {
    isStopped = true;
    void platformClient.removeChannel(channel);
    closeStream();
  };
}

export interface SyncFallbackOptions {
  user: { id?: string } | null | undefined;
  isAccountChooserRoute?: boolean;
  fetchWorkspace: (reason: string) => Promise<unknown>;
  logger: FeedLogger;
  intervalMs?: number;
}

/** Refreshes when the window is looked at again and every minute, in case the live feed missed something. */
export function startWorkspaceSyncFallback({
  user,
  isAccountChooserRoute = false,
  fetchWorkspace,
  logger,
  intervalMs = WORKSPACE_SYNC_FALLBACK_INTERVAL_MS,
}: SyncFallbackOptions): (() => void) | undefined {
  if (!user?.id || isAccountChooserRoute || typeof window === 'undefined') return undefined;
  let isStopped = false;
  const refresh = async (reason: string) => {
    if (isStopped) return;
    logger.debug('[ProtectedRoutes] Workspace sync fallback refresh:', reason);
    try {
      await fetchWorkspace(reason);
    } catch (error) {
      logger.error('[ProtectedRoutes] Workspace sync fallback failed:', error);
    }
  };
  const isVisible = () => document.visibilityState === 'visible';
  const onFocus = () => refresh('window-focus');
  const onVisibility = () => isVisible() && refresh('visibility-visible');
  window.addEventListener('focus', onFocus);
  document.addEventListener('visibilitychange', onVisibility);
  const timer = setInterval(() => isVisible() && refresh('periodic'), intervalMs);
  return () => {
    isStopped = true;
    window.removeEventListener('focus', onFocus);
    document.removeEventListener('visibilitychange', onVisibility);
    clearInterval(timer);
  };
}
