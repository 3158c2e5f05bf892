/*
 * Shows the comments on one block, with forms to add, answer and edit them and buttons to resolve
 * and delete. The outer component mounts the stateful panel only while it is open, keyed by block.
 * Every write goes through `change` from useCommentThread, together with the text to show if it
 * fails; comments, isSaving and saveError come back from the same hook. The panel itself keeps
 * only what is local, such as the open form and the comment that awaits confirmation, and hands it
 * to the items in one actions object. Drafts that have lost their comment get a form of their own.
 */
import { ChevronRight, MessageSquare, X } from 'lucide-react';
import { Fragment, useId, useLayoutEffect, useRef, useState } from 'react';
import { useAuth } from '../core/auth/useAuth';
import { type CommentNode, CommentService } from '../data/comments/CommentService';
import { useTrashPlace } from '../data/pages/trashState';
import { Button, ConfirmTrashDialog, cx, isTouchFirst, StateLine } from '../kit';
import { rememberFocus } from '../kit/hand/focusHandover';
import { holdEntry } from '../kit/hand/keyOwner';
import { CommentForm } from './CommentForm';
import { type CommentActions, CommentItem, draftKey } from './CommentItem';
import styles from './CommentThread.module.css';
import { useCommentThread } from './useCommentThread';
import { findDrafts } from './useDraft';

export interface CommentThreadProps {
  /** What the comments are about. */
  blockId: string;
  pageId: string;
  isOpen?: boolean;
  /**
   * Without it there is no close button, and Escape is left to whatever surrounds the panel.
   */
  onClose?: () => void;
  /** Called with the number of open comments, not counting replies. */
  onCommentCountChange?: (count: number) => void;
  /** Names what the comments are about. */
  contextLabel?: string;
}

/**
 * Three of these promise that the text is still there, so a form may drop its draft only after a
 * successful save. Deleting and resolving have no text to lose.
 */
const FAILURES = {
  add: 'Could not save your comment. Your draft is still here. Check your connection and try again.',
  reply: 'Could not save your reply. Your draft is still here. Check your connection and try again.',
  edit: 'Could not update your comment. Your changes are still here. Check your connection and try again.',
  delete: 'Could not delete your comment. Check your connection and try again.',
  resolve: 'Could not change the comment resolution. Check your connection and try again.',
};

/** The panel with the comments on one cell or block: open ones with their replies, and resolved ones. */
export function CommentThread({ isOpen = false, ...props }: CommentThreadProps) {
  // Switching threads resets the state; unsent text is kept as a draft.
  return isOpen ? <OpenThread key={props.blockId} {...props} /> : null;
}

function OpenThread({
  blockId,
  pageId,
  onClose,
  onCommentCountChange,
  contextLabel,
}: Omit<CommentThreadProps, 'isOpen'>) {
  const titleId = useId();
  const userId = useAuth().user?.id ?? null;
  const thread = useCommentThread(blockId, pageId, onCommentCountChange);
  const { comments, isLoading, isSaving, saveError, change } = thread;
  // Null while comments can be posted. 'deleted' selects the final notice near the end of the
  // panel, any other value the one that offers restoring.
  const place = useTrashPlace(pageId);
  // What would be posted now goes when the trash is emptied. Unsent text stays a draft.
  const isHeld = isSaving || place !== null;
  const [replyingTo, setReplyingTo] = useState<string | null>(null);
  // The id of a comment or a reply, so at most one of them is being edited at a time.
  const [editing, setEditing] = useState<string | null>(null);
  // Anything but null opens the confirmation dialog, and moves a save error from the panel into
  // that dialog.
  const [pendingDelete, setPendingDelete] = useState<CommentNode | null>(null);
  const [showsResolved, setShowsResolved] = useState(false);

  const section = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    // Has to be read before the focus call below, after which the active element is already inside
    // the panel.
    const opener = document.activeElement;
    const giveFocusBack = rememberFocus();
    // Looked up now, because a removed opener no longer leads to its former parents.
    const around = opener?.parentElement?.closest('[tabindex]');
    const element = section.current;
    // On a touch screen the field would open the keyboard over the comments.
    (isTouchFirst() ? element : element?.querySelector('textarea'))?.focus();
    return () => {
      // Focus on the body counts as the panel's own, since it ends up there when the focused
      // element is removed. If it is anywhere else, the user has moved on and it is not pulled
      // back.
      const hasFocus = element?.contains(document.activeElement) || document.activeElement === document.body;
      // The first comment on a cell puts another button in the place of the one that was pressed.
      const place = opener?.isConnected ? opener : around;
      // There may be no focusable ancestor, and an element that is not an HTMLElement is passed
      // over as well.
      if (!hasFocus || !(place instanceof HTMLElement)) return;
      holdEntry(place);
      if (!giveFocusBack()) place.focus({ preventScroll: true });
      // The comments may stand far below what they are about.
      place.scrollIntoView?.({ block: 'nearest' });
    };
  }, []);

  // A button that disables or removes itself, or a form that closes, would take the keyboard's focus with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are the changes after which it can be lost
  useLayoutEffect(() => {
    const { activeElement } = document;
    // A removed element leaves the focus on the body, while a disabled one can stay active without
    // taking keys. With the section focused, Escape still reaches its handler.
    if (activeElement === document.body || activeElement?.matches(':disabled'))
      section.current?.focus({ preventScroll: true });
  }, [isSaving, replyingTo, editing]);

  // Only top-level comments are sorted here. A reply stays under its parent, whatever its own flag
  // says.
  const open = comments.filter((comment) => !comment.is_resolved);
  const resolved = comments.filter((comment) => comment.is_resolved);

  // Another window can delete or resolve what somebody is writing to.
  const edited = comments.flatMap((comment) => [comment, ...comment.replies]);
  // The keys of drafts that still have a comment to belong to. Edits count for every comment and
  // reply, answers only for open comments, so an answer to a comment that has since been resolved
  // drops out while an edit of it does not.
  const inPlace = new Set([
    ...edited.map((comment) => draftKey('edit', comment)),
    ...open.map((comment) => draftKey('reply', comment)),
  ]);
  // Before the comments are known, every draft would seem to have lost its comment, so none is
  // reported until then.
  const stranded = thread.isKnown ? findDrafts(`${blockId} `).filter((key) => !inPlace.has(key)) : [];
  // When a comment that is being edited here gets resolved, or one of its replies is being edited,
  // the resolved list unfolds by itself and the form stays on screen. The toggle cannot fold it
  // until that edit ends.
  const editsResolved = resolved.some(({ id, replies }) =>
    [id, ...replies.map((reply) => reply.id)].includes(editing ?? ''),
  );
  const isResolvedShown = showsResolved || editsResolved;

  // Serves new comments, replies and stranded drafts alike; a null parent makes a top-level
  // comment. The request is wrapped in a function, so that `change` is the one to start it.
  const add = (content: string, parent_comment_id: string | null, failure: string) =>
    change(
      () => CommentService.createComment({ block_id: blockId, page_id: pageId, content, parent_comment_id }),
      failure,
    );
  // The items receive isHeld as isSaving, so a page in the trash holds them back just as a running
  // save does.
  const actions: CommentActions = {
    userId,
    isSaving: isHeld,
    replyingTo,
    editing,
    setReplyingTo,
    setEditing,
    reply: (comment, text) => add(text, comment.id, FAILURES.reply),
    edit: (comment, text) => change(() => CommentService.updateComment(comment.id, text), FAILURES.edit),
    resolve: (comment) => {
      // Both are called detached from CommentService, so neither may rely on `this`.
      const { resolveComment, unresolveComment } = CommentService;
      void change(() => (comment.is_resolved ? unresolveComment : resolveComment)(comment.id), FAILURES.resolve);
    },
    askToDelete: (comment) => {
      // The dialog shows saveError in place of its question, so an error left from an earlier
      // action would hide what is being asked.
      thread.clearSaveError();
      setPendingDelete(comment);
    },
  };
  const confirmDelete = async () => {
    // After a failure pendingDelete stays set, which keeps the dialog open with the error in it
    // and lets the user try again.
    if (!pendingDelete || !(await change(() => CommentService.deleteComment(pendingDelete.id), FAILURES.delete)))
      return;
    setPendingDelete(null);
    // The button that opened the dialog is gone with its comment.
    section.current?.focus({ preventScroll: true });
  };

  const list = (shown: CommentNode[]) => (
    <ul className={styles.list}>
      {shown.map((comment) => (
        <CommentItem key={comment.id} comment={comment} actions={actions} />
      ))}
    </ul>
  );

  return (
    <section
      ref={section}
      className={styles.thread}
      aria-labelledby={titleId}
      tabIndex={-1}
      onKeyDown={(event) => {
        // The dialogs that it opens have their own Escape.
        const isOwn = event.target instanceof Node && event.currentTarget.contains(event.target);
        // React passes events up the component tree, so a key pressed in a dialog arrives here
        // even if that dialog is rendered elsewhere in the DOM. The containment test tells the two
        // apart.
        if (event.key !== 'Escape' || !isOwn || !onClose) return;
        // One Escape closes this panel and not also something around it.
        event.stopPropagation();
        onClose();
      }}
    >
      <header className={styles.header}>
        <MessageSquare aria-hidden />
        <h3 id={titleId}>Comments</h3>
        {contextLabel && <span className={styles.context}>{contextLabel}</span>}
        {open.length > 0 && <span className={styles.count}>{open.length}</span>}
        {onClose && (
          <Button
            variant="ghost"
            size="icon"
            className={cx(styles.action, styles.close)}
            aria-label="Close comments"
            disabled={isSaving}
            onClick={onClose}
          >
            <X aria-hidden />
          </Button>
        )}
      </header>

      {thread.hasLoadError && (
        <StateLine
          state="failed"
          retryText="Retry loading comments"
          isRetrying={isSaving || isLoading}
          onRetry={thread.reload}
        >
          Could not load comments. Check your connection and try again.
        </StateLine>
      )}
      {isLoading && comments.length === 0 && <StateLine state="loading">Loading comments...</StateLine>}
      {open.length > 0
        ? list(open)
        : !isLoading && !thread.hasLoadError && <StateLine state="empty">No comments yet</StateLine>}

      {resolved.length > 0 && (
        <>
          <button
            type="button"
            className={styles.toggle}
            aria-expanded={isResolvedShown}
            disabled={isSaving}
            onClick={() => setShowsResolved(!showsResolved)}
          >
            <ChevronRight aria-hidden />
            {resolved.length} resolved {resolved.length === 1 ? 'comment' : 'comments'}
          </button>
          {isResolvedShown && list(resolved)}
        </>
      )}

      {stranded.map((key) => (
        <Fragment key={key}>
          <StateLine state="failed">
            The comment that you were writing to was deleted or resolved. You can post your text as a new comment.
          </StateLine>
          <CommentForm
            draftKey={key}
            label="Unsent text"
            submitLabel="Post as comment"
            isSaving={isHeld}
            onSubmit={(text) => add(text, null, FAILURES.add)}
            onClose={() => void thread.reload()}
          />
        </Fragment>
      ))}

      {saveError && !pendingDelete && <StateLine state="failed">{saveError}</StateLine>}
      {place && (
        <StateLine state="failed">
          {place === 'deleted'
            ? 'This page was permanently deleted. Nothing can be posted here any more.'
            : 'This page is in the trash. Restore it to comment on it.'}
        </StateLine>
      )}
      <CommentForm
        draftKey={`comment ${blockId}`}
        label="New comment"
        placeholder="Add a comment..."
        submitLabel="Comment"
        isSaving={isHeld}
        onSubmit={(text) => add(text, null, FAILURES.add)}
      />
      {isSaving && (
        <StateLine state="loading" className={styles.saving}>
          Saving comment changes...
        </StateLine>
      )}

      <ConfirmTrashDialog
        isOpen={pendingDelete !== null}
        onClose={() => !isSaving && setPendingDelete(null)}
        onConfirm={confirmDelete}
        title="Delete Comment"
        itemName="this comment"
        confirmButtonText="Delete"
        variant="delete"
        isLoading={isSaving}
        description={saveError ?? 'Delete this comment and its replies? This action cannot be undone.'}
      />
    </section>
  );
}
