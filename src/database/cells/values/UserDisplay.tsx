import { useEffect, useState, useSyncExternalStore } from 'react';
import { type UserInfo, UserInfoService } from '../../../data/users/UserInfoService';

interface UserDisplayProps {
  userId?: string | null;
  fallback?: string;
}

/** What is known of a user; null until it is, and without an id. */
function useUserInfo(userId?: string | null): UserInfo | null {
  // Another component's lookup may end between the first render and the effect below.
  const known = useSyncExternalStore(UserInfoService.subscribe, () =>
    userId ? UserInfoService.peek(userId) : undefined,
  );
  const [found, setFound] = useState<{ userId: string; info: UserInfo } | null>(null);
  useEffect(() => {
    if (!userId || UserInfoService.peek(userId)) return;
    let isCurrent = true;
    void UserInfoService.getUserInfo(userId).then((info) => {
      if (isCurrent) setFound({ userId, info });
    });
    return () => {
      isCurrent = false;
    };
  }, [userId]);

  return known ?? (found && found.userId === userId ? found.info : null);
}

/** For components that write names into texts with `UserInfoService.nameOf`: draws them again once more names are known. */
export const useUserNames = () => useSyncExternalStore(UserInfoService.subscribe, UserInfoService.countKnown);

/** The name of a user. */
export function UserDisplay({ userId, fallback = 'Unknown User' }: UserDisplayProps) {
  const known = useUserInfo(userId);
  if (userId && !known) return <span className="user-display loading">⏳</span>;
  const name = known ? known.displayName : fallback;
  return (
    <span className="user-display user-display-name" title={name}>
      {name}
    </span>
  );
}
