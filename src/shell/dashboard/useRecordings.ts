import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { fetchRecordings } from '../../data/recordingPages';

/** The user's latest recordings, read again when one arrives or changes while the dashboard is open. */
export function useRecordings(userId: string | undefined) {
  const query = useQuery({ queryKey: ['recordings', userId], queryFn: () => fetchRecordings(userId), retry: false });
  const { refetch } = query;
  useEffect(() => {
    const follow = (event: Event) => {
      if (!(event instanceof CustomEvent)) return;
      const { row, properties } = event.detail;
      if ((row?.properties ?? properties)?.audioFilePath) void refetch();
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, follow);
    return () => window.removeEventListener(DATABASE_ROW_SYNC_EVENT, follow);
  }, [refetch]);
  return query;
}
