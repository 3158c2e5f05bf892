import { useMemo } from 'react';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { createDatabaseOperations, type DatabaseOperations } from './databaseOperations';

/** What a database screen can do; the same operations until another user signs in. */
export function useDatabaseOperations(
  userId: string | null | undefined,
  showNotification: Notifications['showNotification'],
): DatabaseOperations {
  return useMemo(() => createDatabaseOperations(userId, showNotification), [userId, showNotification]);
}
