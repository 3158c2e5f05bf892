import { Check, Database, FileText, House, type LucideIcon, Users } from 'lucide-react';
import { useDeferredValue, useMemo, useState } from 'react';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { Input } from '../../kit/Input';
import { stepFocus } from '../../kit/keys';
import popup from '../../kit/popup.module.css';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { movePageTo, usePage, usePages, useTeamspaces } from '../pages';
import { LazyRows } from './LazyRows';
import styles from './MovePageDialog.module.css';
import { findDestinations, listMoveDestinations, type MoveDestination } from './moveDestinations';

const SYMBOLS: Readonly<Record<MoveDestination['kind'], LucideIcon>> = {
  root: House,
  teamspace: Users,
  database: Database,
  page: FileText,
};
const KINDS = { root: 'Top-level page list', teamspace: 'Teamspace', database: 'Database', page: 'Page' };

interface DestinationsProps {
  page: PageRecord;
  rootName: string;
  onMoved: () => void;
}

function Destinations({ page, rootName, onMoved }: DestinationsProps) {
  const pages = usePages();
  const teamspaces = useTeamspaces();
  const [search, setSearch] = useState('');
  const [isMoving, setMoving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const all = useMemo(
    () => listMoveDestinations(page, rootName, { pages, teamspaces }),
    [page, rootName, pages, teamspaces],
  );
  const sought = useDeferredValue(search);
  const found = useMemo(() => findDestinations(all, sought), [all, sought]);

  const move = async (destination: MoveDestination) => {
    setMoving(true);
    setError(null);
    try {
      await movePageTo(page.id, destination);
      onMoved();
    } catch (reason) {
      logger.error('Failed to move page:', reason);
      setError(errorText(reason, 'The page could not be moved. Please try again.'));
    }
    setMoving(false);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the buttons inside
    <div className={styles.picker} onKeyDown={(event) => stepFocus(event, 'input, [data-destination]:not(:disabled)')}>
      <Input
        autoFocus
        placeholder="Search destinations..."
        aria-label="Search move destinations"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      <div className={styles.list} data-scrolls>
        <div>
          {found.length === 0 && <p className={styles.none}>No destinations found.</p>}
          <LazyRows rows={found}>
            {(destination) => {
              const Icon = SYMBOLS[destination.kind];
              return (
                <li key={destination.id}>
                  <button
                    type="button"
                    className={cx(popup.line, styles.destination)}
                    disabled={isMoving || destination.isCurrent}
                    data-destination
                    onClick={() => move(destination)}
                  >
                    <Icon aria-hidden />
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
  rootName?: string;
  onClose: () => void;
}

/** Sends a page to another place of the workspace. */
export function MovePageDialog({ pageId, rootName = 'No Parent (Private Root)', onClose }: MovePageDialogProps) {
  const page = usePage(pageId);
  return (
    <Dialog open={page !== null} onOpenChange={(open) => !open && onClose()}>
      {page && (
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Move "{page.title || 'Untitled'}" to...</DialogTitle>
            <DialogDescription>Choose a parent page or send this page back to the top level.</DialogDescription>
          </DialogHeader>
          <Destinations page={page} rootName={rootName} onMoved={onClose} />
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              Cancel
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog>
  );
}
