/*
 * Draws the users as a table in one of two ways, chosen by the length of the whole list. A short
 * list gets a row for each user, and those that the search leaves out are hidden. For a long one a
 * virtualizer picks the matching rows near the visible part, and two empty rows take up the height
 * of the rest. Both ways yield pairs of a user and a position among the matches, from which a row
 * works out its visibility and its number. A press on the action is only passed up; the parent
 * owns the update.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { Shield, UserMinus, UserPlus } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { profilePictureAddress } from '../../data/users/profilePicture';
import { Avatar, AvatarFallback, AvatarImage } from '../../kit/Avatar';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Spinner } from '../../kit/Spinner';
import { StatusBadge } from '../../kit/StatusBadge';
import { scaleWithText } from '../../kit/scaleWithText';
import type { AdminUserEntry } from '../../shared/adminReports';
import shared from '../admin.module.css';
import styles from './users.module.css';

/**
 * The virtualizer's estimate, the height of each row and the filler below all use this one value.
 * Rows are not measured, so a row with another height would shift the scroll positions. It is
 * worked out once, when the module loads.
 */
const ROW_HEIGHT = scaleWithText(56);
/** Up to this many users all rows are drawn, so that they can fade as the search changes. */
const MAX_FADING_ROWS = 100;
/**
 * In the order of the cells in `UserRow`. The names also serve as keys, so they must differ.
 */
const COLUMNS = ['User Profile', 'Identity', 'Joining Date', 'Access Level', 'Actions'];

interface UserRowProps {
  user: AdminUserEntry;
  /** Among the rows that are shown; -1 for one that the search hides. */
  index: number;
  isOwn: boolean;
  isUpdating: boolean;
  onToggleRole: (user: AdminUserEntry) => void;
}

function UserRow({ user, index, isOwn, isUpdating, onToggleRole }: UserRowProps) {
  const isAdmin = user.role === 'admin';
  const isOwner = user.membership_role === 'owner';
  // Both label and tooltip. For an owner or the own account it gives the reason why the button is
  // disabled, under the same condition as `disabled` below.
  const action =
    isOwner || isOwn
      ? 'Role changes are unavailable for owners and your current account'
      : `${isAdmin ? 'Remove' : 'Grant'} administrator access for ${user.email}`;
  // The icon shows what a press would do, not the present role.
  const Icon = isAdmin ? UserMinus : UserPlus;
  const picture = profilePictureAddress(user.avatar_url);
  // Row numbers count from 1 and the header is row 1, so the first match, with index 0, is row 2.
  // With three matches the rows are 2 to 4, which fits the table's row count of 3 + 1. A hidden
  // row has no number.
  return (
    <tr hidden={index < 0} aria-rowindex={index < 0 ? undefined : index + 2} style={{ height: ROW_HEIGHT }}>
      <td>
        <div className={styles.person}>
          <Avatar style={{ width: 32, height: 32 }}>
            {picture && <AvatarImage src={picture} alt="" />}
            <AvatarFallback>{user.email?.[0]?.toUpperCase()}</AvatarFallback>
          </Avatar>
          <div className={styles.names}>
            <p>{user.full_name || user.username || 'Anonymous User'}</p>
            <p className={shared.small}>{user.email}</p>
          </div>
        </div>
      </td>
      <td className={styles.identity}>{user.id.slice(0, 8)}...</td>
      <td>{new Date(user.created_at).toLocaleDateString()}</td>
      <td>
        <StatusBadge className={styles.role} data-admin={isAdmin}>
          {isAdmin && <Shield aria-hidden />}
          {isOwner ? 'owner' : user.role}
        </StatusBadge>
      </td>
      <td>
        <Button
          variant="ghost"
          size="sm"
          className={isAdmin ? styles.remove : styles.grant}
          aria-label={action}
          title={action}
          disabled={isOwner || isOwn}
          busy={isUpdating}
          onClick={() => onToggleRole(user)}
        >
          {isUpdating ? <Spinner size="sm" /> : <Icon aria-hidden size={16} />}
        </Button>
      </td>
    </tr>
  );
}

interface UserTableProps {
  users: readonly AdminUserEntry[];
  /** Those that match the search. */
  shown: readonly AdminUserEntry[];
  /** Another search starts at the top again. */
  search: string;
  /**
   * While it is undefined, no row counts as the own account.
   */
  ownId: string | undefined;
  updatingIds: readonly string[];
  onToggleRole: (user: AdminUserEntry) => void;
}

/** Of a long list it draws only the rows in sight. */
export function UserTable({ users, shown, search, ownId, updatingIds, onToggleRole }: UserTableProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // Measured on all users and not on the matches, so that typing never switches between the two
  // ways: 150 users with 3 matches still use the virtualizer.
  const isShort = users.length <= MAX_FADING_ROWS;
  // A hook cannot be skipped, so a short list runs it with a count of 0 and gets no items back.
  const inSight = useVirtualizer({
    count: isShort ? 0 : shown.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
  }).getVirtualItems();
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new search
  useLayoutEffect(() => void scroller.current?.scrollTo({ top: 0 }), [search]);

  // `indexOf` compares by identity, which works because the search returns the very objects of the
  // list; it gives -1 for a user without a match. In a long list an index past the matches gives
  // undefined, which the drawing below skips.
  const rows = isShort
    ? users.map((user) => ({ user, index: shown.indexOf(user) }))
    : inSight.map(({ index }) => ({ user: shown[index], index }));
  // The fillers keep the scroll range as long as if all matches were drawn. With a row height of
  // 56, 200 matches and rows 20 to 39 drawn, 1120 lie above and 200 * 56 - 40 * 56 = 8960 below;
  // with the 1120 of the drawn rows that makes 11200. With no items the whole height lies below.
  const above = inSight[0]?.start ?? 0;
  const below = isShort ? 0 : shown.length * ROW_HEIGHT - (inSight.at(-1)?.end ?? 0);
  return (
    <div ref={scroller} className={cx(shared.scroller, styles.scroller)}>
      <table className={cx(shared.table, styles.table)} aria-label="Users" aria-rowcount={shown.length + 1}>
        <thead>
          <tr>
            {COLUMNS.map((name) => (
              <th key={name}>{name}</th>
            ))}
          </tr>
        </thead>
        <tbody className={cx(isShort && styles.fading)}>
          {above > 0 && <tr style={{ height: above }} />}
          {rows.map(
            ({ user, index }) =>
              user && (
                <UserRow
                  key={user.id}
                  {...{ user, index, onToggleRole }}
                  isOwn={user.id === ownId}
                  isUpdating={updatingIds.includes(user.id)}
                />
              ),
          )}
          {below > 0 && <tr style={{ height: below }} />}
        </tbody>
      </table>
    </div>
  );
}
