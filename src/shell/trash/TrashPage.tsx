/*
 * Shows the deleted pages with buttons to restore or delete each one, and bulk buttons for those
 * that are ticked. A restore starts at once, while a delete first puts its pages into
 * pendingDelete, which opens the confirmation dialog; both then go through run. That function does
 * the work, reports the outcome, reads the trash again and only then unlocks the buttons. The
 * pages stay null until a read succeeds, which keeps loading, failure and an empty trash apart.
 * The selection is a set of ids that is matched against the current list at each render of the
 * list.
 */
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { formatDateTimeForDisplay } from '../../database/engine/values/format';
import { Button, buttonVariants } from '../../kit/Button';
import { Checkbox } from '../../kit/Checkbox';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { cx } from '../../kit/cx';
import { LoadingSpinner } from '../../kit/LoadingSpinner';
import { ScreenHeader } from '../../kit/ScreenHeader';
import { StatePanel } from '../../kit/States';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import lists from '../lists.module.css';
import { notify } from '../pages/workspaceNotices';
import { refreshWorkspace } from '../pages/workspaceSync';
import styles from './TrashPage.module.css';
import { deletePages, restorePages, TrashRefusal } from './trashActions';
import { iconOfType, labelOfType, titleOf } from './trashTexts';
import { useReaderNames } from './useReaderNames';
import { useTrashedPages } from './useTrashedPages';

type Work = 'restore' | 'delete';

/** The pages that the confirmation dialog asks about. */
interface PendingDelete {
  /**
   * Taken when the dialog opens, so a reload of the list or a changed selection does not alter
   * what is being confirmed.
   */
  pages: readonly PageRecord[];
  /**
   * Depends on the button that was pressed, not on the count: a selection of one page is still
   * bulk. It picks the wording and decides whether success clears the selection.
   */
  isBulk: boolean;
}

/**
 * The notice for a bulk action is built as count, many, done: restoring two pages gives "2 page(s)
 * restored from trash".
 */
const TEXTS = {
  restore: {
    done: 'restored from trash',
    failed: 'Failed to restore page',
    someFailed: 'Failed to restore some pages',
    many: 'page(s)',
  },
  delete: {
    done: 'permanently deleted',
    failed: 'Failed to permanently delete page',
    someFailed: 'Failed to delete some pages',
    many: 'item(s)',
  },
} as const;

function EmptyTrash() {
  return (
    <StatePanel
      state="empty"
      icon={<Trash2 aria-hidden />}
      title="Trash is empty"
      text="Pages you delete will appear here. You can restore them or delete them permanently."
    >
      <Link to="/files" className={buttonVariants({ variant: 'outline', size: 'sm' })}>
        Go to Files
      </Link>
    </StatePanel>
  );
}

function UnreadableTrash({ onRetry }: { onRetry: () => void }) {
  return (
    <StatePanel
      state="failed"
      title="Could not load your trash"
      text="Nothing in it is lost. Check your connection and try again."
      onRetry={onRetry}
    />
  );
}

/** Lists deleted pages, to restore them or delete them permanently. */
export function TrashPage() {
  const { pages, hasFailed, load } = useTrashedPages();
  // May hold ids of pages that have left the trash, so use chosen below for anything that counts
  // or acts.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [pendingDelete, setPendingDelete] = useState<PendingDelete | null>(null);
  // While this is set, the restore and delete buttons of every row and of the selection are
  // disabled, so no second action starts from them.
  const [running, setRunning] = useState<Work | null>(null);
  // With the dialog closed the list of ids is empty, which asks the server nothing and yields an
  // empty text, so no note is shown.
  const readers = useReaderNames(pendingDelete?.pages.map(({ id }) => id) ?? []);
  usePageMetadata({ title: 'Trash' });

  // Errors of the work end here as a notice, so the steps after the try block run for success and
  // failure alike.
  const run = async (work: Work, affected: readonly PageRecord[], isBulk: boolean) => {
    const { done, failed, someFailed, many } = TEXTS[work];
    setRunning(work);
    try {
      // Both calls settle only when every request they started has ended, so the reload below does
      // not overtake a request that is still running.
      await (work === 'delete' ? deletePages(affected) : restorePages(affected));
      const [first] = affected;
      // A single page is named by its title, as in "Plans" restored from trash. The check of first
      // covers an empty list, which has no title to show.
      notify(isBulk || !first ? `${affected.length} ${many} ${done}` : `"${titleOf(first)}" ${done}`, 'success');
      // After a failure the selection stays, so what is left of it can be tried again without
      // ticking it anew.
      if (isBulk) setSelected(new Set());
    } catch (error) {
      logger.error(`Error in the trash (${work}):`, error);
      // A refusal carries a sentence written for the user; the message of any other error goes to
      // the log only.
      notify(error instanceof TrashRefusal ? error.message : isBulk ? someFailed : failed);
    }
    // Also after a failure: some of the pages may have left the trash.
    await load();
    // Not awaited: the trash is already up to date, and the buttons need not stay locked for the
    // rest of the workspace.
    void refreshWorkspace();
    setRunning(null);
    setPendingDelete(null);
  };

  // Shared by both returns below. The count is left out until the pages are loaded; then 0 gives
  // "0 items in trash" and 1 gives "1 item in trash".
  const heading = {
    title: (
      <>
        <Trash2 aria-hidden /> Trash
      </>
    ),
    description: pages && `${pages.length} item${pages.length === 1 ? '' : 's'} in trash`,
  };
  // A failed read matters only while there is no list: one that was loaded before stays on screen
  // when a later read fails. Hooks have to stay above this early return, since React needs the
  // same ones at each render.
  if (!pages || pages.length === 0) {
    return (
      <div className={styles.page}>
        <ScreenHeader {...heading} />
        {pages ? <EmptyTrash /> : hasFailed ? <UnreadableTrash onRetry={load} /> : <LoadingSpinner />}
      </div>
    );
  }

  const chosen = pages.filter(({ id }) => selected.has(id));
  // Comparing the lengths is enough, because chosen is a subset of pages and pages is not empty
  // here.
  const isAllSelected = chosen.length === pages.length;
  const select = (id: string, isSelected: boolean) => {
    // A copy, because React skips the update when it is given the same Set again.
    const next = new Set(selected);
    if (isSelected) next.add(id);
    else next.delete(id);
    setSelected(next);
  };

  return (
    <div className={styles.page}>
      <ScreenHeader {...heading}>
        <div className={styles.actions}>
          {chosen.length > 0 && (
            <>
              <Button variant="outline" disabled={running !== null} onClick={() => run('restore', chosen, true)}>
                {running === 'restore' ? 'Restoring...' : `Restore ${chosen.length} item(s)`}
              </Button>
              <Button
                variant="destructive"
                disabled={running !== null}
                onClick={() => setPendingDelete({ pages: chosen, isBulk: true })}
              >
                {running === 'delete' ? 'Deleting...' : `Delete ${chosen.length}`}
              </Button>
            </>
          )}
          <Button variant="ghost" onClick={() => setSelected(new Set(isAllSelected ? [] : pages.map(({ id }) => id)))}>
            {isAllSelected ? 'Deselect All' : 'Select All'}
          </Button>
        </div>
      </ScreenHeader>
      <ul className={styles.list}>
        {pages.map((page) => (
          <li key={page.id} className={styles.item} data-selected={selected.has(page.id) || undefined}>
            <Checkbox
              aria-label={`Select ${titleOf(page)}`}
              checked={selected.has(page.id)}
              onCheckedChange={(isSelected) => select(page.id, isSelected)}
            />
            <span aria-hidden>{iconOfType(page.type)}</span>
            <div className={cx(lists.text, styles.text)}>
              <strong>{titleOf(page)}</strong>
              <span>
                Deleted {formatDateTimeForDisplay(page.updated_at)}
                {page.type && ` · ${labelOfType(page.type)}`}
              </span>
            </div>
            <Button
              variant="outline"
              size="sm"
              title="Restore"
              aria-label={`Restore ${titleOf(page)}`}
              disabled={running !== null}
              onClick={() => run('restore', [page], false)}
            >
              Restore
            </Button>
            <Button
              variant="ghost"
              size="icon"
              title="Delete permanently"
              aria-label={`Delete ${titleOf(page)} permanently`}
              disabled={running !== null}
              onClick={() => setPendingDelete({ pages: [page], isBulk: false })}
            >
              <Trash2 aria-hidden />
            </Button>
          </li>
        ))}
      </ul>
      <ConfirmTrashDialog
        isOpen={pendingDelete !== null}
        onClose={() => setPendingDelete(null)}
        onConfirm={() => pendingDelete && run('delete', pendingDelete.pages, pendingDelete.isBulk)}
        title="Delete Permanently"
        confirmButtonText="Delete Permanently"
        variant="delete"
        isLoading={running === 'delete'}
        description={describe(pendingDelete)}
        note={readers && `What is deleted will be missing for good in ${readers}.`}
      />
    </div>
  );
}

/**
 * Also runs while the dialog is closed, so it has to cope with null. Three selected pages read "3
 * item(s)" and "them"; a single page is quoted by its title and becomes "it".
 */
function describe(pendingDelete: PendingDelete | null): string {
  const [first] = pendingDelete?.pages ?? [];
  const [what, within] = pendingDelete?.isBulk
    ? [`${pendingDelete.pages.length} item(s)`, 'them']
    : [`"${first ? titleOf(first) : 'Untitled'}"`, 'it'];
  return `Are you sure you want to permanently delete ${what}? This action cannot be undone. Everything inside ${within} is deleted, too.`;
}
