/*
 * Shows one account as a square box with its picture, or its initials while there is none, both
 * worked out from the account unless the caller passes its own texts.
 */
import { Avatar, AvatarFallback, AvatarImage } from '../../kit/Avatar';
import { type Account, getAccountAvatarUrl, getAccountDisplayName, getAccountInitials } from './accountLabels';

interface AccountAvatarProps {
  account: Account;
  size?: number;
  alt?: string;
  initials?: string;
}

/** An account's picture; its initials without one, or when it cannot be loaded. */
export function AccountAvatar({
  account,
  size = 32,
  alt = `${getAccountDisplayName(account)}'s avatar`,
  initials = getAccountInitials(account),
}: AccountAvatarProps) {
  const picture = getAccountAvatarUrl(account);
  // The lettering grows with the box: the default size of 32 gives 12.16, rounded to 12 pixels.
  return (
    <Avatar style={{ width: size, height: size, fontSize: Math.round(size * 0.38) }}>
      {picture && <AvatarImage src={picture} alt={alt} />}
      <AvatarFallback data-initials={initials} />
    </Avatar>
  );
}
