import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { CommentThread } from '../../../data/CommentThread';
import { useDatabaseSession } from '../session/session';
import styles from './screen.module.css';

/** The comments on one cell, beside the page. */
export function CellComments() {
  const { comments, actions } = useDatabaseSession();
  const open = useStore(comments, (state) => state.open);
  if (!open) return null;
  const { blockId, pageId, label } = open;
  return createPortal(
    <aside className={styles.comments} aria-label={`${label} comments`}>
      <CommentThread
        key={blockId}
        isOpen
        blockId={blockId}
        pageId={pageId}
        contextLabel={label}
        onClose={() => comments.setState({ open: null })}
        onCommentCountChange={(count) => actions.setCellCommentCount(blockId, count)}
      />
    </aside>,
    document.body,
  );
}
