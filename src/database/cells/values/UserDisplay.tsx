import { useEffect, useState } from 'react';
import { type UserInfo, UserInfoService } from './UserInfoService';

interface UserDisplayProps {
  userId?: string | null;
  fallback?: string;
}

/** The name of a user. */
export function UserDisplay({ userId, fallback = 'Unknown User' }: UserDisplayProps) {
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

  const known = userId ? (UserInfoService.peek(userId) ?? (found?.userId === userId ? found.info : null)) : null;
  if (userId && !known) return <span className="user-display loading">⏳</span>;
  const name = known ? known.displayName : fallback;
  return (
    <span className="user-display user-display-name" title={name}>
      {name}
    </span>
  );
}
