/*
 * Draws the tab in which the members are searched and the administrator role is granted or
 * removed. Two separate queries feed it, so a failed summary leaves the user list usable. A press
 * in the table only puts a user into state, which opens the confirmation; confirming starts the
 * update, and the user's id stays in a list while that call is under way. Once the call has
 * succeeded, the cached list is patched instead of read again, and the search and the table follow
 * from the new array.
 */
import { type UseQueryResult, useQuery, useQueryClient } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { Button } from '../../kit/Button';
import { ConfirmDialog } from '../../kit/ConfirmDialog';
import { cx } from '../../kit/cx';
import { Input } from '../../kit/Input';
import { SettingsStatus } from '../../kit/SettingsPanel';
import { StateLine, StatePanel } from '../../kit/States';
import type { AdminReport, AdminUserEntry } from '../../shared/adminReports';
import { errorMessage } from '../../shared/errorText';
import shared from '../admin.module.css';
import { listUsers, readAdminReport, updateRole } from '../adminCalls';
import { formatFigure } from '../format';
import { Figure, OperatorsOnly, SourceLine, TabHeader } from '../parts';
import { UserTable } from './UserTable';
import { createUserSearch } from './userSearch';
import styles from './users.module.css';

/**
 * The query, the cancelling and the cache write share this key. With a different one the patched
 * role would land in another cache entry and the table would keep the old one.
 */
const USERS_KEY = ['admin-users'];
/**
 * Pairs of a field in the report's totals and its caption, in the order on screen. `as const`
 * keeps the field names literal, so that they can index the totals.
 */
const TOTALS = [
  ['profiles', 'App profiles'],
  ['activeMemberships', 'Active memberships'],
  ['operators', 'App operators'],
  ['paidSubscriptions', 'Paid subscriptions'],
  ['complimentaryAccess', 'Complimentary access'],
] as const;

/**
 * The error is tested before the data: when a later read fails, the query still holds the earlier
 * totals, but the failure line with its retry takes their place.
 */
function Summary({ report: { data, isError, refetch } }: { report: UseQueryResult<AdminReport> }) {
  return (
    <section className={shared.card} aria-label="TalvoMindra Admin summary">
      {isError ? (
        <StateLine state="failed" onRetry={refetch}>
          App summary is unavailable. User management remains available below.
        </StateLine>
      ) : data ? (
        <>
          <SourceLine {...data} />
          <div className={styles.totals}>
            {TOTALS.map(([key, label]) => (
              <Figure key={key} value={formatFigure(data.totals[key])} caption={label} />
            ))}
          </div>
          <p className={shared.small}>
            Billing and complimentary access classifications are pending verified source definitions.
          </p>
        </>
      ) : (
        <StateLine state="loading">Reading app summary...</StateLine>
      )}
    </section>
  );
}

interface RoleQuestionProps {
  user: AdminUserEntry | null;
  onClose: () => void;
  onConfirm: (user: AdminUserEntry) => void;
}

/**
 * The dialog stays mounted and is open exactly while there is a user. Its texts are worked out
 * even when it is closed, hence the optional reads. The removal text can read the address
 * directly, because without a user `isRemoval` is false.
 */
function RoleQuestion({ user, onClose, onConfirm }: RoleQuestionProps) {
  const isRemoval = user?.role === 'admin';
  return (
    <ConfirmDialog
      isOpen={user !== null}
      onClose={onClose}
      onConfirm={() => user && onConfirm(user)}
      title={isRemoval ? 'Remove administrator access' : 'Grant administrator access'}
      description={
        isRemoval
          ? `${user.email} will no longer be able to manage users, prompts and provider diagnostics.`
          : `${user?.email} will be able to manage users, prompts and provider diagnostics, and to remove other administrators.`
      }
      confirmButtonText={isRemoval ? 'Remove access' : 'Grant access'}
      tone={isRemoval ? 'danger' : undefined}
    />
  );
}

function UserManagement() {
  const { user: operator } = useAuth();
  const queries = useQueryClient();
  // Without structural sharing a fetched list replaces the old one with no deep comparison. Each
  // successful read therefore gives a new array, and the search texts below are prepared again.
  const list = useQuery({ queryKey: USERS_KEY, queryFn: listUsers, structuralSharing: false, ...READ_ONCE });
  const report = useQuery({ queryKey: ['admin-summary'], queryFn: readAdminReport, ...READ_ONCE });
  const [search, setSearch] = useState('');
  // A list and not a single id, since a second user can be changed while the first call is still
  // running. Each call adds and removes its own id through an updater, because its closure holds
  // the state of an older render.
  const [updatingIds, setUpdatingIds] = useState<readonly string[]>([]);
  const [roleError, setRoleError] = useState('');
  const [userToChange, setUserToChange] = useState<AdminUserEntry | null>(null);
  // Two steps, so that typing repeats only the cheap one: the texts are prepared once per list,
  // the filter runs once per search. Typing three letters means one preparation and three filters.
  const findUsers = useMemo(() => createUserSearch(list.data ?? []), [list.data]);
  const shown = useMemo(() => findUsers(search), [findUsers, search]);

  // The new role follows from the entry that was confirmed, not from the cache at that moment:
  // 'admin' becomes 'user', and any other role becomes 'admin'.
  const toggleUserRole = async ({ id, role }: AdminUserEntry) => {
    setUserToChange(null);
    const newRole = role === 'admin' ? 'user' : 'admin';
    setUpdatingIds((ids) => [...ids, id]);
    try {
      // The server comes first. If this call throws, the cache is left alone and the table goes on
      // showing the old role beside the error.
      await updateRole(id, newRole);
      // A list that was asked for earlier would show the old role again.
      await queries.cancelQueries({ queryKey: USERS_KEY });
      // Only the changed entry is copied, the others keep their identity. The array is new, which
      // makes the memos above run again. If no list is cached, the updater returns undefined and
      // nothing is written.
      queries.setQueryData<AdminUserEntry[]>(USERS_KEY, (users) =>
        users?.map((user) => (user.id === id ? { ...user, role: newRole } : user)),
      );
    } catch (error) {
      setRoleError(errorMessage(error));
    } finally {
      setUpdatingIds((ids) => ids.filter((other) => other !== id));
    }
  };

  const refresh = async () => {
    // Not awaited, so that a slow summary does not hold up the end of the refresh.
    void report.refetch();
    await list.refetch();
    // Cleared only after the list has been read, so the message stays visible until then. A
    // refetch resolves even when it fails, so this line is reached in that case too.
    setRoleError('');
  };

  // True after the first attempt has ended, whether well or badly. Later reads therefore keep the
  // table on screen, and a failed first read gets to the panel with the retry below.
  if (!list.isFetched) {
    return <StatePanel state="loading" text="Synchronizing User Intel..." />;
  }
  // A failed role change goes before a failed read. The list's own error shows here only while an
  // older list is still there; without one the failure panel below carries the same text, and it
  // would appear twice.
  const error = roleError || (list.data && list.error?.message);
  return (
    <>
      <TabHeader
        eyebrow="User Intelligence Hub"
        title="User Management"
        description="Audit and manage user access levels across the TalvoMindra network. Control administrative privileges and monitor growth."
      >
        <Input
          type="search"
          className={styles.search}
          aria-label="Search users"
          placeholder="Search users..."
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        <Button variant="outline" size="icon" aria-label="Refresh users" busy={list.isFetching} onClick={refresh}>
          <RefreshCw className={cx(list.isFetching && shared.turning)} aria-hidden size={16} />
        </Button>
      </TabHeader>
      <Summary report={report} />
      {error && <SettingsStatus type="error">{error}</SettingsStatus>}
      {list.data ? (
        <UserTable
          users={list.data}
          shown={shown}
          search={search}
          ownId={operator?.id}
          updatingIds={updatingIds}
          onToggleRole={setUserToChange}
        />
      ) : (
        <StatePanel
          state="failed"
          title="Users could not be loaded"
          text={list.error?.message}
          isRetrying={list.isFetching}
          onRetry={refresh}
        />
      )}
      <RoleQuestion user={userToChange} onClose={() => setUserToChange(null)} onConfirm={toggleUserRole} />
      {list.data && shown.length === 0 && (
        <StatePanel
          state="empty"
          text={list.data.length ? 'No users match your search.' : 'No active TalvoMindra memberships were found.'}
        />
      )}
    </>
  );
}

/**
 * The content is a component of its own, so that its hooks, and with them both queries, start only
 * when the gate renders it.
 */
export function UserManagementTab() {
  return (
    <OperatorsOnly refusal="Admin access is required to manage TalvoMindra memberships.">
      <UserManagement />
    </OperatorsOnly>
  );
}
