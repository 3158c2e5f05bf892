/*
 * Shows the comment thread of the one cell that the `comments` store holds as open, in a portal
 * outside the database's own elements. Closing sets that entry to null, and the thread's count
 * goes back to the session under the cell's block id.
 */
import { useStore } from 'zustand';
import { CommentThread } from '../../../comments/CommentThread';
import { Portal } from '../../../kit';
import type { CellCommentsRequest } from '../../session/cells/cellProps';
import { useDatabaseSession } from '../../session/session';
import styles from './screen.module.css';

/** The comments on one cell, beside the page. */
export function CellComments() {
  const { comments } = useDatabaseSession();
  // The block id serves as key below, so another cell gets a fresh thread.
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
  const close = () => comments.setState({ open: null });
  return (
    <aside className={styles.comments} aria-label={`${label} comments`}>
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
