/*
 * Loads the code that delivers reminders once a user is known, hands it the function that shows
 * notices, and returns the means to stop it as the effect's cleanup.
 */
import { useEffect } from 'react';
import { loadWhenOnline } from '../../kit/lazyComponent';
import { stopWhenReady } from '../../platform/subscriptions';
import { logger } from '../../shared/logger';
import { useAuth } from '../auth/useAuth';
import { useNotification } from '../notices/NotificationProvider';

/** Delivers reminders while somebody is signed in. Draws nothing. */
export function ReminderNotifications() {
  // The id alone, so that a new object for the same user does not start delivery again.
  const userId = useAuth().user?.id;
  const { showNotification } = useNotification();
  useEffect(() => {
    if (!userId) return;
    return stopWhenReady(
      loadWhenOnline(() => import('./reminderDelivery')).then((module) =>
        module.startReminderDelivery(showNotification),
      ),
      (error) => logger.warn('[ReminderNotifications] Reminders could not start:', error),
    );
  }, [userId, showNotification]);
  return null;
}
