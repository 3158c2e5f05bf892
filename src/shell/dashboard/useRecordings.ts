import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { BackendClient } from '../../core/backend/BackendClient';
import { followRowSync } from '../../data/live/rowSyncEvents';
import { fetchRecordings, type RecordingPage } from '../../data/recordingPages';
import { asRecord } from '../../shared/json';

/** Signing out clears the queries while the dashboard is still shown: nothing may be asked for a user who has left. */
async function readRecordings(userId: string | undefined): Promise<RecordingPage[]> {
  const { data } = await BackendClient.auth.getSession();
  return data?.session?.user?.id === userId ? fetchRecordings(userId) : [];
}

/** The user's latest recordings, read again when one arrives or changes while the dashboard is open. */
export function useRecordings(userId: string | undefined) {
  const query = useQuery({ queryKey: ['recordings', userId], queryFn: () => readRecordings(userId), retry: false });
  const { refetch } = query;
  useEffect(
    () =>
      followRowSync((change) => {
        const values =
          change.type === 'row-inserted' ? change.row.properties : 'properties' in change && change.properties;
        // Which row went to the trash is told without its values.
        if (change.type === 'row-trashed' || asRecord(values).audioFilePath) void refetch();
      }, refetch),
    [refetch],
  );
  return query;
}
