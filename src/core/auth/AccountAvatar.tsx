import { Avatar, AvatarFallback, AvatarImage } from '../../kit/Avatar';
import { type Account, getAccountAvatarUrl, getAccountDisplayName, getAccountInitials } from './accountLabels';

/** An account's picture; its initials without one, or when it cannot be loaded. */
export function AccountAvatar({ account, size = 32 }: { account: Account; size?: number }) {
  const picture = getAccountAvatarUrl(account);
  return (
    <Avatar style={{ width: size, height: size, fontSize: Math.round(size * 0.38) }}>
      {picture && <AvatarImage src={picture} alt={`${getAccountDisplayName(account)}'s avatar`} />}
      <AvatarFallback>{getAccountInitials(account)}</AvatarFallback>
    </Avatar>
  );
}
