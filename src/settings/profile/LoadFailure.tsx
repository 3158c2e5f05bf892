import { useEffect } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { StatePanel } from '../../kit/States';
import { logger } from '../../shared/logger';

interface LoadFailureProps {
  error: unknown;
  /** Shown in a notice. */
  message: string;
  onRetry: () => void;
}

/** Stands in place of a form that could not be filled: saving it empty would wipe the profile. */
export function LoadFailure({ error, message, onRetry }: LoadFailureProps) {
  const { showNotification } = useNotification();
  useEffect(() => {
    logger.error('Error loading profile:', error);
    showNotification({ message });
  }, [error, message, showNotification]);

  return (
    <StatePanel state="failed" text="Your profile could not be read, so it cannot be edited yet." onRetry={onRetry} />
  );
}
