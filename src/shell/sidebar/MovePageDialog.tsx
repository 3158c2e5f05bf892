/*
 * Lets someone choose a new place for one page from a searchable list. MovePageDialog looks the
 * page up and runs the move, while Destinations holds the search text and the last failure. A
 * choice, made by clicking a row or pressing Enter, goes through `move` in Destinations to
 * `onChoose`, and from there through `send` to `movePageFromDialog`. A rejection comes back the
 * same way and is shown under the list, so the dialog stays open for another try. The opener
 * decides the wording, the header and one flag of the search.
 */
import { Check, House, Users } from 'lucide-react';
import { type Ref, useMemo, useRef, useState } from 'react';
import { useSending } from '../../data/autosave/useSending';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { stepFocus } from '../../kit/hand/keys';
import { Input } from '../../kit/Input';
import { LazyRows } from '../../kit/LazyRows';
import popup from '../../kit/popup.module.css';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { movePageFromDialog, usePage, usePages, useTeamspaces } from '../pages';
import styles from './MovePageDialog.module.css';
import { findDestinations, listMoveDestinations, type MoveDestination } from './moveDestinations';
import { PageSymbol } from './PageSymbol';

/**
 * The note at the end of each row, looked up by the destination's kind. The current place shows
 * "Current" instead.
 */
const KINDS = { root: 'Top-level page list', teamspace: 'Teamspace', database: 'Database', page: 'Page' };

type MoveOpener = 'sidebar' | 'pageMenu';

/**
 * Keyed by opener, so a new kind of opener does not compile until it has its texts. `rootName` is
 * more than a label here: it is an input of `listMoveDestinations`, while the other two are only
 * rendered.
 */
const TEXTS: Readonly<Record<MoveOpener, { rootName: string; placeholder: string; nothingFound: string }>> = {
  sidebar: {
    rootName: 'No Parent (Private Root)',
    placeholder: 'Search destinations...',
    nothingFound: 'No destinations found.',
  },
  pageMenu: {
    rootName: 'Workspace root',
    placeholder: 'Search destinations',
    nothingFound: 'No destinations match that search.',
  },
};

interface DestinationsProps {
  page: PageRecord;
  opener: MoveOpener;
  searchField: Ref<HTMLInputElement>;
  isMoving: boolean;
  /** Rejects with the reason when the page could not be moved. */
  onChoose: (destination: MoveDestination) => Promise<void>;
}

/**
 * Mounted only while the dialog has a page, so the search text and the error are gone once it
 * closes.
 */
function Destinations({ page, opener, searchField, isMoving, onChoose }: DestinationsProps) {
  const { rootName, placeholder, nothingFound } = TEXTS[opener];
  const pages = usePages();
  const teamspaces = useTeamspaces();
  const [search, setSearch] = useState('');
  const [error, setError] = useState<string | null>(null);
  // Typing does not rebuild this list; it only filters it again below. The list is rebuilt when
  // the page, the root's name, the pages or the teamspaces change.
  const all = useMemo(
    () => listMoveDestinations(page, rootName, { pages, teamspaces }),
    [page, rootName, pages, teamspaces],
  );
  // Not deferred: the next key may already choose from this list.
  const found = useMemo(() => findDestinations(all, search, opener === 'pageMenu'), [all, search, opener]);

  // Catches every rejection of `onChoose`, which is why the callers below can drop the promise.
  // The old error is cleared first, so a message on screen belongs to the latest attempt.
  const move = async (destination: MoveDestination) => {
    setError(null);
    try {
      await onChoose(destination);
    } catch (reason) {
      logger.error('Failed to move page:', reason);
      setError(errorText(reason, 'Failed to move page. Please try again.'));
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the buttons inside
    <div className={styles.picker} onKeyDown={(event) => stepFocus(event, 'input, [data-destination]:not(:disabled)')}>
      <Input
        ref={searchField}
        type="search"
        placeholder={placeholder}
        aria-label="Search move destinations"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={({ key }) => {
          // Enter skips the current place, whose button is disabled too. With the current parent
          // first and two other pages after it, Enter picks the second row.
          const first = found.find(({ isCurrent }) => !isCurrent);
          // A search of nothing but spaces trims to nothing and does not count. Without this,
          // Enter in an untouched field would move the page to the first destination.
          const isChosen = key === 'Enter' && search.trim() !== '';
          // The rows are disabled during a move but the field is not, so `isMoving` has to be
          // checked here to keep a second Enter from starting another move.
          if (isChosen && first && !isMoving) void move(first);
        }}
      />
      <div className={styles.list} data-scrolls>
        <div>
          {found.length === 0 && <p className={styles.none}>{nothingFound}</p>}
          <LazyRows rows={found}>
            {(destination) => {
              // Matters only for a destination without a page of its own: the root gets the house,
              // anything else the group of people. A destination with a page shows that page's
              // symbol.
              const Icon = destination.kind === 'root' ? House : Users;
              return (
                <li key={destination.id}>
                  <button
                    type="button"
                    className={cx(popup.line, styles.destination)}
                    disabled={isMoving || destination.isCurrent}
                    data-destination
                    onClick={() => move(destination)}
                  >
                    {destination.page ? <PageSymbol page={destination.page} /> : <Icon aria-hidden />}
                    <span className={popup.lineTitle}>{destination.title}</span>
                    <span className={popup.lineNote}>
                      {destination.isCurrent ? 'Current' : KINDS[destination.kind]}
                    </span>
                    {destination.isCurrent && <Check aria-hidden />}
                  </button>
                </li>
              );
            }}
          </LazyRows>
        </div>
      </div>
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
    </div>
  );
}

interface MovePageDialogProps {
  /** The page to move; the dialog is closed without one. */
  pageId: string | null;
  opener?: MoveOpener;
  onClose: () => void;
}

/** Sends a page to another place of the workspace. */
export function MovePageDialog({ pageId, opener = 'sidebar', onClose }: MovePageDialogProps) {
  // Null closes the dialog and also takes its content away. The check below is strictly against
  // null.
  const page = usePage(pageId);
  const searchField = useRef<HTMLInputElement>(null);
  // `||` rather than `??`, so a page whose title was emptied is called "Untitled" as well.
  const title = page?.title || 'Untitled';
  // `isSending` locks the rows, `mayCancel` governs the Cancel button, and `leave` handles the
  // dialog's own ways of closing. These therefore do not call `onClose` directly.
  const { isSending, mayCancel, cancel, leave, send } = useSending(onClose);
  // Has no catch on purpose of the contract with Destinations: a failed `send` skips `onClose` and
  // rejects to `onChoose`, where the message is made.
  const move = async (destination: MoveDestination) => {
    const isMoved = await send(async (recall) => {
      // The fallback only satisfies the type. Rows to choose from exist only while a page is
      // shown.
      await movePageFromDialog(pageId ?? '', destination, recall);
      return true;
    });
    // The callback returns true only after the move has finished, so any falsy result of `send`
    // leaves the dialog as it is.
    if (isMoved) onClose();
  };
  // Only closing is handled in `onOpenChange`; the dialog opens by getting a `pageId` that leads
  // to a page.
  return (
    <Dialog open={page !== null} onOpenChange={(open) => !open && leave()}>
      {page && (
        <DialogContent initialFocus={searchField}>
          <DialogHeader>
            <DialogTitle>{opener === 'sidebar' ? `Move "${title}" to...` : 'Move page'}</DialogTitle>
            {opener === 'pageMenu' && <strong>{title}</strong>}
            <DialogDescription>Choose a parent page or send this page back to the workspace root.</DialogDescription>
          </DialogHeader>
          <Destinations page={page} opener={opener} searchField={searchField} isMoving={isSending} onChoose={move} />
          <DialogFooter>
            <Button variant="outline" disabled={!mayCancel} onClick={cancel}>
              Cancel
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog>
  );
}
