/*
 * Shows one database row's page in a panel, either centered and modal or at the side and not
 * modal. The row's id goes to useOpenPage, and the document and state that come back decide what
 * fills the content area: the page itself, an outline with the title known so far, or an error
 * panel. The backdrop, the panel and the Close button all end in the caller's onClose, while the
 * full page button hands over whatever record has been loaded by then.
 */
import { Maximize2, X } from 'lucide-react';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Panel } from '../../kit/Panel';
import { StatePanel } from '../../kit/States';
import type { PageRecord } from '../../shared/records';
import { NotionPage } from '../page/NotionPage';
import type { SharedPageProps } from './NotionWorkspace';
import { PageOutline } from './PageOutline';
import { pageSlots } from './pageSlots';
import styles from './RowPeek.module.css';
import type { PeekedRow } from './rowPeekAddress';
import { useOpenPage } from './useOpenPage';
import { useTypingAhead } from './useTypingAhead';

interface RowPeekProps {
  /**
   * Its mode also becomes part of the class names of the shell and the panel. Any mode other than
   * 'center_peek' gets the side layout and its label.
   */
  peek: PeekedRow;
  /** What the row is called, as far as it is known before its page is. */
  title: string;
  /** It was opened here and has no name yet. */
  isUnnamed: boolean;
  /**
   * Spread into NotionPage before document and slots, so those two win over values of the same
   * name in here.
   */
  editorProps: SharedPageProps;
  /**
   * Gets null when the button is pressed before the document has arrived, so a handler can't count
   * on a record.
   */
  onOpenAsPage: (page: PageRecord | null) => void;
  onClose: () => void;
}

/** A database row as a page beside the page that it was opened from, or in front of it. */
export function RowPeek({ peek, title, isUnnamed, editorProps, onOpenAsPage, onClose }: RowPeekProps) {
  const isCentered = peek.mode === 'center_peek';
  // A document that has arrived stays on screen in every state but 'refused', so a later failure
  // does not take the page away. Without one, 'ready' still shows the outline, and retry is
  // offered for 'failed' but not for a refusal.
  const { document, state, retry } = useOpenPage(peek.rowId, editorProps.userId, {
    failureLog: '[NotionWorkspace] Error loading row peek:',
  });
  // The last argument is true just while the outline stands in for a page that is still loading.
  // It turns false when the document arrives and also when loading ends without one.
  useTypingAhead(peek.rowId, isUnnamed, !document && state === 'loading');
  return (
    <div className={cx('database-row-peek-shell', `database-row-peek-shell-${peek.mode}`, styles.shell)}>
      <button
        type="button"
        className={cx(styles.backdrop, isCentered && styles.dimmed)}
        tabIndex={-1}
        aria-label="Close database row peek"
        onClick={onClose}
      />
      <Panel
        className={cx(
          'database-row-peek',
          `database-row-peek-${peek.mode}`,
          styles.panel,
          isCentered ? styles.center : styles.side,
        )}
        modal={isCentered}
        label={isCentered ? 'Database row center peek' : 'Database row side peek'}
        onClose={onClose}
      >
        <div className={styles.toolbar}>
          <Button variant="ghost" size="sm" aria-label="Close row peek" onClick={onClose}>
            <X aria-hidden /> Close
          </Button>
          <Button
            variant="ghost"
            size="sm"
            aria-description="Open row as full page"
            onClick={() => onOpenAsPage(document?.page ?? null)}
          >
            <Maximize2 aria-hidden /> Open as full page
          </Button>
        </div>
        <div className={styles.content} data-scrolls>
          {document && state !== 'refused' ? (
            <NotionPage {...editorProps} document={document} slots={pageSlots} />
          ) : state === 'loading' || state === 'ready' ? (
            <PageOutline title={title} />
          ) : (
            <StatePanel
              state="failed"
              className="database-row-peek-state database-row-peek-error"
              text="Could not open this row."
              onRetry={state === 'failed' ? retry : undefined}
            />
          )}
        </div>
      </Panel>
    </div>
  );
}
