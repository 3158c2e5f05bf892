import { useEffect } from 'react';
import type { AuthUser } from '../../core/backend/types';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import { handleWatchStatus, startWearContextSyncFallback } from './watchSync';

interface WatchCompanionProps {
  user: AuthUser;
  /** The open page, which the watch takes as the context of a recording; both empty without one. */
  contextPageId: string;
  contextTitle: string;
  onRefresh: () => void;
}

/** Keeps the watch supplied and shows what it reports. Draws nothing. */
export function WatchCompanion({ user, contextPageId, contextTitle, onRefresh }: WatchCompanionProps) {
  const { showNotification } = useNotification();
  const { settings, isLoaded } = useSettings();
  const quickTaskSkipPreview = Boolean(settings.quickTaskSkipPreview);
  const quickTaskDatabaseId = settings.quickTaskDatabaseId ?? '';
  useEffect(() => {
    if (isLoaded)
      return startWearContextSyncFallback({ contextPageId, contextTitle, quickTaskSkipPreview, quickTaskDatabaseId });
  }, [isLoaded, contextPageId, contextTitle, quickTaskSkipPreview, quickTaskDatabaseId]);
  useEffect(() => handleWatchStatus(user, showNotification, onRefresh), [user, showNotification, onRefresh]);
  return null;
}
