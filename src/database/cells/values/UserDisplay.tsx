import { useEffect, useState } from 'react';
import { type UserInfo, UserInfoService } from './UserInfoService';

interface UserDisplayProps {
  userId?: string | null;
  fallback?: string;
}

/** What is known of a user; null until it is, and without an id. */
export function useUserInfo(userId?: string | null): UserInfo | null {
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

  return userId ? (UserInfoService.peek(userId) ?? (found?.userId === userId ? found.info : null)) : null;
}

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
