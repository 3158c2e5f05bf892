import { Maximize2, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import type { PageRecord } from '../../shared/records';
import { NotionPage } from '../page/NotionPage';
import type { SharedPageProps } from './NotionWorkspace';
import { PageOutline } from './PageOutline';
import { pageSlots } from './pageSlots';
import styles from './RowPeek.module.css';
import type { PeekedRow } from './rowPeekAddress';
import { useOpenPage } from './useOpenPage';

interface RowPeekProps {
  peek: PeekedRow;
  /** What the row is called, as far as it is known before its page is. */
  title: string;
  editorProps: SharedPageProps;
  onOpenAsPage: (page: PageRecord | null) => void;
  onClose: () => void;
}

/** Keeps the focus out of what a panel covers. Menus and dialogs that it opens stand beside the application. */
function useFocusInside(panel: RefObject<HTMLElement | null>, isCovering: boolean): void {
  useEffect(() => {
    const application = panel.current?.closest('body > *');
    if (!isCovering || !application) return;
    const restoreFocus = ({ target }: Event) => {
      if (target instanceof Node && !panel.current?.contains(target)) panel.current?.focus({ preventScroll: true });
    };
    application.addEventListener('focusin', restoreFocus);
    return () => application.removeEventListener('focusin', restoreFocus);
  }, [panel, isCovering]);
}

/** A database row as a page beside the page that it was opened from, or in front of it. */
export function RowPeek({ peek, title, editorProps, onOpenAsPage, onClose }: RowPeekProps) {
  const isCentered = peek.mode === 'center_peek';
  const { context, state, retry } = useOpenPage(peek.rowId);
  const panel = useRef<HTMLElement>(null);
  useFocusInside(panel, isCentered);
  useEffect(() => {
    const opener = document.activeElement;
    panel.current?.focus({ preventScroll: true });
    return () => {
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    // What was opened inside the page closes first; in a text, Escape leaves the text.
    const { target } = event;
    const isOwn = target instanceof HTMLElement && panel.current?.contains(target) && !isField(target);
    if (event.key === 'Escape' && isOwn && !event.defaultPrevented) onClose();
  };

  return (
    <div className={cx('database-row-peek-shell', `database-row-peek-shell-${peek.mode}`, styles.shell)}>
      <button
        type="button"
        className={cx(styles.backdrop, isCentered && styles.dimmed)}
        tabIndex={-1}
        aria-label="Close database row peek"
        onClick={onClose}
      />
      <section
        ref={panel}
        className={cx(
          'database-row-peek',
          `database-row-peek-${peek.mode}`,
          styles.panel,
          isCentered ? styles.center : styles.side,
        )}
        role="dialog"
        aria-modal={isCentered || undefined}
        aria-label={isCentered ? 'Database row center peek' : 'Database row side peek'}
        tabIndex={-1}
        onKeyDown={onKeyDown}
      >
        <div className={styles.toolbar}>
          <Button variant="ghost" size="sm" aria-label="Close row peek" onClick={onClose}>
            <X aria-hidden /> Close
          </Button>
          <Button variant="ghost" size="sm" onClick={() => onOpenAsPage(context.page)}>
            <Maximize2 aria-hidden /> Open as full page
          </Button>
        </div>
        <div className={styles.content}>
          {context.page && state !== 'refused' ? (
            <NotionPage
              {...editorProps}
              page={context.page}
              pageContext={context}
              onSaveSuccess={context.setPage}
              slots={pageSlots}
            />
          ) : state === 'loading' || state === 'ready' ? (
            <PageOutline title={title} />
          ) : (
            <div className={cx('database-row-peek-state', 'database-row-peek-error', styles.error)} role="alert">
              <p>Could not open this row.</p>
              {state === 'failed' && (
                <Button variant="outline" size="sm" onClick={retry}>
                  Try again
                </Button>
              )}
            </div>
          )}
        </div>
      </section>
    </div>
  );
}

const isField = (target: HTMLElement): boolean => target.isContentEditable || target.matches('input, textarea, select');
