import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { BackendClient } from '../../core/backend/BackendClient';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { fetchRecordings, type RecordingPage } from '../../data/recordingPages';

/** Signing out clears the queries while the dashboard is still shown: nothing may be asked for a user who has left. */
async function readRecordings(userId: string | undefined): Promise<RecordingPage[]> {
  const { data } = await BackendClient.auth.getSession();
  return data?.session?.user?.id === userId ? fetchRecordings(userId) : [];
}

/** The user's latest recordings, read again when one arrives or changes while the dashboard is open. */
export function useRecordings(userId: string | undefined) {
  const query = useQuery({ queryKey: ['recordings', userId], queryFn: () => readRecordings(userId), retry: false });
  const { refetch } = query;
  useEffect(() => {
    const follow = (event: Event) => {
      if (!(event instanceof CustomEvent)) return;
      const { type, row, properties } = event.detail;
      // Which row went to the trash is told without its values.
      if (type === 'row-trashed' || (row?.properties ?? properties)?.audioFilePath) void refetch();
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, follow);
    return () => window.removeEventListener(DATABASE_ROW_SYNC_EVENT, follow);
  }, [refetch]);
  return query;
}
