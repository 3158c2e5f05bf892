import { useEffect, useState } from 'react';
import { type UserInfo, UserInfoService } from '../../data/users/UserInfoService';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';

/** The names of who made a page and who last edited it, by their ids. Null until they are known. */
export function useAuthors({ created_by: creator, last_edited_by: editor }: PageRecord) {
  const [authors, setAuthors] = useState<ReadonlyMap<string, UserInfo> | null>(null);
  useEffect(() => {
    let isCurrent = true;
    UserInfoService.getBatchUserInfo([creator, editor].flatMap((id) => id || [])).then(
      (found) => isCurrent && setAuthors(found),
      (error: unknown) => logger.error('Error fetching user info for panel:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [creator, editor]);
  return authors;
}
