import { useLayoutEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { CommentThread } from '../../../comments/CommentThread';
import { isTouchFirst, Portal } from '../../../kit';
import type { CellCommentsRequest } from '../../session/cells/cellProps';
import { useDatabaseSession } from '../../session/session';
import styles from './screen.module.css';

/** The comments on one cell, beside the page. */
export function CellComments() {
  const { comments } = useDatabaseSession();
  const open = useStore(comments, (state) => state.open);
  return (
    open && (
      <Portal>
        <OpenComments key={open.blockId} {...open} />
      </Portal>
    )
  );
}

function OpenComments({ blockId, pageId, label }: CellCommentsRequest) {
  const { comments, actions } = useDatabaseSession();
  const panel = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const opener = document.activeElement;
    if (!isTouchFirst()) panel.current?.querySelector('textarea')?.focus();
    return () => {
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);
  const close = () => comments.setState({ open: null });
  return (
    <aside
      ref={panel}
      className={styles.comments}
      aria-label={`${label} comments`}
      onKeyDown={(event) => {
        // The dialogs that it opens have their own Escape.
        const isOwn = event.target instanceof Node && event.currentTarget.contains(event.target);
        if (event.key === 'Escape' && isOwn) close();
      }}
    >
      <CommentThread
        isOpen
        blockId={blockId}
        pageId={pageId}
        contextLabel={label}
        onClose={close}
        onCommentCountChange={(count) => actions.setCellCommentCount(blockId, count)}
      />
    </aside>
  );
}
