/*
 * Draws one comment with its author, time and text, and its replies by rendering itself again. It
 * keeps no state of its own: which form is open, whether a save is running and what each button
 * does all come from the actions object that the whole thread shares. The edit form takes the
 * place of the text, and the reply form that of the reply button. Drawn as a reply, a comment
 * offers neither resolving nor replying.
 */
import { Check, Pencil, RotateCcw, Trash2 } from 'lucide-react';
import { LinkifiedText } from '../core/links/LinkifiedText';
import type { CommentNode } from '../data/comments/CommentService';
import { profilePictureAddress } from '../data/users/profilePicture';
import { Avatar, AvatarFallback, AvatarImage, Button } from '../kit';
import { useMinutes } from '../kit/useMinutes';
import { CommentForm } from './CommentForm';
import styles from './CommentThread.module.css';
import { formatCommentTime } from './commentTime';

/**
 * The kind keeps two drafts on one comment apart: for block b1 and comment c2 they are "b1 edit
 * c2" and "b1 reply c2". A reply's draft goes by the comment that it answers, as the reply has no
 * id yet.
 */
export const draftKey = (kind: 'edit' | 'reply', { block_id, id }: CommentNode) => `${block_id} ${kind} ${id}`;

/** What the thread knows and does for each of its comments. */
export interface CommentActions {
  userId: string | null;
  /**
   * One flag for the whole thread: while it is set, the action and reply buttons of each comment
   * are disabled, not just those of the comment being saved.
   */
  isSaving: boolean;
  /** The comment whose reply or edit form is open. */
  replyingTo: string | null;
  /**
   * Holds a single id, so opening the edit form of another comment closes this one. It is separate
   * from replyingTo, so an edit form and a reply form can be open together.
   */
  editing: string | null;
  setReplyingTo: (id: string | null) => void;
  setEditing: (id: string | null) => void;
  /**
   * The result goes to the form: true drops the draft and closes it, false leaves it open with its
   * text. The same holds for edit.
   */
  reply: (comment: CommentNode, text: string) => Promise<boolean>;
  edit: (comment: CommentNode, text: string) => Promise<boolean>;
  /**
   * Serves both directions, so the handler has to look at is_resolved to know whether to resolve
   * or reopen.
   */
  resolve: (comment: CommentNode) => void;
  askToDelete: (comment: CommentNode) => void;
}

interface CommentItemProps {
  comment: CommentNode;
  actions: CommentActions;
  isReply?: boolean;
}

/**
 * Rendered only for the user's own comments; that condition lies in CommentItem, not here.
 */
function OwnActions({ comment, actions, isReply }: CommentItemProps) {
  const resolve = comment.is_resolved ? 'Unresolve' : 'Resolve';
  // "as const" keeps the literal types of variant and size, which would otherwise widen to string
  // once spread into a button.
  const common = { variant: 'ghost', size: 'icon', className: styles.action, disabled: actions.isSaving } as const;
  return (
    <div className={styles.actions}>
      {!isReply && (
        <Button {...common} title={resolve} aria-label={`${resolve} comment`} onClick={() => actions.resolve(comment)}>
          {comment.is_resolved ? <RotateCcw aria-hidden /> : <Check aria-hidden />}
        </Button>
      )}
      <Button {...common} title="Edit" aria-label="Edit comment" onClick={() => actions.setEditing(comment.id)}>
        <Pencil aria-hidden />
      </Button>
      <Button {...common} title="Delete" aria-label="Delete comment" onClick={() => actions.askToDelete(comment)}>
        <Trash2 aria-hidden />
      </Button>
    </div>
  );
}

/**
 * Resolving a comment removes its reply button and an open reply form, but the replies it already
 * has stay visible. Replies are drawn with isReply at any depth, so only the top comment can be
 * answered or resolved.
 */
export function CommentItem({ comment, actions, isReply = false }: CommentItemProps) {
  useMinutes();
  const isOwn = comment.created_by === actions.userId;
  const picture = profilePictureAddress(comment.author?.avatar_url);
  // The avatar's letter prefers the real name over this label: the user's own comment reads "You"
  // but shows "A" for Ada, and "Y" only without a name. Another author without a name gets "U".
  const author = isOwn ? 'You' : comment.author?.full_name || 'Unavailable author';
  return (
    <li className={comment.is_resolved ? styles.resolved : undefined}>
      <div className={styles.head}>
        <Avatar className={styles.avatar}>
          {picture && <AvatarImage src={picture} alt="" />}
          <AvatarFallback>{(comment.author?.full_name || author).charAt(0).toUpperCase()}</AvatarFallback>
        </Avatar>
        <span className={styles.author}>{author}</span>
        <time className={styles.time} dateTime={comment.created_at}>
          {formatCommentTime(comment.created_at)}
        </time>
        {isOwn && <OwnActions comment={comment} actions={actions} isReply={isReply} />}
      </div>
      <div className={styles.body}>
        {actions.editing === comment.id ? (
          <CommentForm
            draftKey={draftKey('edit', comment)}
            initialText={comment.content}
            label="Edit comment text"
            submitLabel="Save"
            isSaving={actions.isSaving}
            onSubmit={(text) => actions.edit(comment, text)}
            onClose={() => actions.setEditing(null)}
          />
        ) : (
          <p className={styles.text}>
            <LinkifiedText value={comment.content} />
          </p>
        )}
        {!isReply &&
          !comment.is_resolved &&
          (actions.replyingTo === comment.id ? (
            <CommentForm
              draftKey={draftKey('reply', comment)}
              label="Reply text"
              placeholder="Write a reply..."
              submitLabel="Reply"
              isSaving={actions.isSaving}
              onSubmit={(text) => actions.reply(comment, text)}
              onClose={() => actions.setReplyingTo(null)}
            />
          ) : (
            <Button
              variant="link"
              className={styles.replyButton}
              disabled={actions.isSaving}
              onClick={() => actions.setReplyingTo(comment.id)}
            >
              Reply
            </Button>
          ))}
        {comment.replies.length > 0 && (
          <ul className={styles.replies}>
            {comment.replies.map((reply) => (
              <CommentItem key={reply.id} comment={reply} actions={actions} isReply />
            ))}
          </ul>
        )}
      </div>
    </li>
  );
}
