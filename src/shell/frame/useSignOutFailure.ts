import { useCallback, useEffect, useState } from 'react';
import { doesServerAnswer } from '../../core/backend/connections';
import { holdFailedRequest } from '../../kit/failedRequests';

/**
 * Whether the last sign-out has failed. If the server was away, that is over once it is back. If it answers, only another
 * try can change it: somebody who did not see the note would leave the account open.
 */
export function useSignOutFailure() {
  const [failedAt, setFailedAt] = useState<number | null>(null);
  useEffect(() => {
    if (failedAt === null) return undefined;
    let isOver = false;
    let letGo = () => {};
    void doesServerAnswer().then((isThere) => {
      if (!isThere && !isOver) letGo = holdFailedRequest(() => setFailedAt(null));
    });
    return () => {
      isOver = true;
      letGo();
    };
  }, [failedAt]);
  const setFailed = useCallback((hasFailed: boolean) => setFailedAt(hasFailed ? Date.now() : null), []);
  return [failedAt !== null, setFailed] as const;
}
