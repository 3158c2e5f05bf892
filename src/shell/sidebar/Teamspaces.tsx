/*
 * Draws the sidebar section that lists the teamspaces, and the dialog that creates one. The two
 * share nothing but the sidebar store: the plus button puts a dialog of kind `teamspace` there,
 * and the dialog is open as long as the store holds that kind. Submitting the form sends the name
 * to `PageService`. On success the workspace is loaded again, which is separate from closing the
 * dialog.
 */
import { Plus } from 'lucide-react';
import type { FormEvent, KeyboardEvent } from 'react';
import { Link } from 'react-router';
import type { Recall } from '../../data/autosave/recall';
import { useSending } from '../../data/autosave/useSending';
import { PageService } from '../../data/pages/PageService';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { Input } from '../../kit/Input';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { Teamspace } from '../../shared/records';
import { closeSidebarOnPhone } from '../frame/frameStore';
import { notify, refreshWorkspace, useLacksTeamspaces, usePagesStatus, useTeamspaces } from '../pages';
import { Section, SectionAction, useIsDropSection } from './Section';
import { SidebarPageList } from './SidebarPageList';
import { openDialog, useSidebar } from './sidebarStore';
import styles from './Teamspaces.module.css';

/** A teamspace's header is a link, but answers Space like the section headers around it. */
function clickOnSpace(event: KeyboardEvent<HTMLElement>): void {
  // Enter needs no help here, since the browser already follows a focused link on it.
  if (event.key !== ' ') return;
  // Without this, Space would also scroll the page.
  event.preventDefault();
  // A real click event runs `closeSidebarOnPhone` and the router's navigation, just as a mouse
  // click does.
  event.currentTarget.click();
}

function TeamspaceBlock({ teamspace: { id, name, icon } }: { teamspace: Teamspace }) {
  // One id serves the `data-section` attribute, the drop highlight and the list of pages, so the
  // three must stay the same. Teamspace `7` becomes section `ts-7`.
  const sectionId = `ts-${id}`;
  const isOver = useIsDropSection(sectionId);
  return (
    <div className={cx(styles.teamspace, isOver && styles.over)} data-section={sectionId}>
      <Link
        to={`/talvodocs?teamspace=${encodeURIComponent(id)}`}
        className={styles.link}
        title={`Open ${name} Dashboard Hub`}
        onClick={closeSidebarOnPhone}
        onKeyDown={clickOnSpace}
      >
        <span className={styles.badge} aria-hidden>
          {icon || 'T'}
        </span>
        <span className={styles.name}>{name}</span>
      </Link>
      <SidebarPageList sectionId={sectionId} teamspaceId={id} />
    </div>
  );
}

/**
 * Stands in for the list when there are no teamspaces: a plain note, nothing at all, or an error
 * with a retry.
 */
function NoTeamspaces() {
  const { isLoading, error, isEmpty } = usePagesStatus();
  const lacksTeamspaces = useLacksTeamspaces();
  if (!lacksTeamspaces) return <p className={styles.none}>No teamspaces yet</p>;
  // Empty lists of pages say so already, and one retry loads everything.
  if (isLoading || (error && isEmpty)) return null;
  // Reached when loading has ended and either nothing failed or some pages are there, so no other
  // message in the sidebar would explain the gap.
  return (
    <StateLine state="failed" className={styles.none} retryText="Retry loading teamspaces" onRetry={refreshWorkspace}>
      Could not load your teamspaces. Check your connection and try again.
    </StateLine>
  );
}

/** The pages that belong to a team, each team's with its own hub. */
export function Teamspaces() {
  const teamspaces = useTeamspaces();
  return (
    <Section
      id="teamspaces"
      title="Teamspaces"
      actions={
        <SectionAction label="Create a teamspace" onClick={() => openDialog({ kind: 'teamspace' })}>
          <Plus aria-hidden />
        </SectionAction>
      }
    >
      {teamspaces.length === 0 && <NoTeamspaces />}
      {teamspaces.map((teamspace) => (
        <TeamspaceBlock key={teamspace.id} teamspace={teamspace} />
      ))}
    </Section>
  );
}

/**
 * Resolves to whether the teamspace was created, and does not reject when the request fails. The
 * dialog closes on true and stays open on false.
 */
async function createTeamspaceFromSidebar(name: string, recall: Recall): Promise<boolean> {
  try {
    await PageService.createTeamspace(name, recall);
  } catch (error) {
    // Once a recall was asked for, a failure is neither logged nor shown.
    if (recall.isAsked) return false;
    logger.error('Failed to create teamspace:', error);
    notify(errorText(error, 'Failed to create teamspace. Please try again.'));
    return false;
  }
  // Not awaited: the dialog need not wait for the reload, and a failed reload does not turn a
  // created teamspace into a failure.
  void refreshWorkspace();
  return true;
}

/** Asks for the name of a new teamspace. */
export function NewTeamspaceDialog() {
  const isOpen = useSidebar(({ dialog }) => dialog?.kind === 'teamspace');
  const close = () => openDialog(null);
  const { isSending, mayCancel, cancel, leave, send } = useSending(close);

  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // The form is read before the first `await`, because `currentTarget` is only set while the
    // event is being handled. A name of blanks satisfies `required`, but is empty after trimming
    // and stops at the next line.
    const name = String(new FormData(event.currentTarget).get('name') ?? '').trim();
    // `isSending` keeps a second submit from creating the teamspace twice. After a failure the
    // form stays, with the name still in it.
    if (name && !isSending && (await send((recall) => createTeamspaceFromSidebar(name, recall)))) close();
  };

  // Only closing is handled, as the store alone opens the dialog. Closing goes through `leave`, so
  // that a request under way is taken into account.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && leave()}>
      <DialogContent>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>Create a teamspace</DialogTitle>
          </DialogHeader>
          <div className={styles.field}>
            <label htmlFor="teamspace-name">Enter teamspace name:</label>
            <Input id="teamspace-name" name="name" autoComplete="off" required />
          </div>
          <DialogFooter>
            <Button variant="outline" disabled={!mayCancel} onClick={cancel}>
              Cancel
            </Button>
            <Button type="submit" disabled={isSending}>
              Create
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
