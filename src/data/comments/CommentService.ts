/*
 * Reads, writes and follows comments on pages and cells. Lists for a block or a page come as flat
 * records from the `/v1/comments` endpoint and are nested by `buildCommentTree`; open thread
 * counts and the writes go straight to the `comments` table. Writes pass through `makeOnce`, which
 * supplies a named change for the request header, and through `write`, which turns a returned
 * error into a thrown one. A failed block read rejects, while a failed page read gives an empty
 * object.
 */
import { apiFetch, readApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { nameHeader } from '../../core/backend/changeNames';
import type { BackendResult } from '../../core/backend/types';
import { createSharedRequest } from '../../core/sharedRequest';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { storableText } from '../../shared/storableJson';
import { makeOnce } from '../autosave/reconnect';
import { requireUserId } from '../currentUser';
import { subscribeToTable } from '../live/tableChanges';

export interface CommentAuthor {
  id: string;
  full_name: string | null;
  avatar_url: string | null;
  email: string | null;
}

export interface CommentRecord {
  id: string;
  /** What the comment is about: the key of one cell, or a block's id. */
  block_id: string;
  page_id: string;
  /**
   * Null for a top-level comment.
   */
  parent_comment_id: string | null;
  content: string;
  is_resolved: boolean;
  resolved_by: string | null;
  resolved_at: string | null;
  created_by: string;
  created_at: string;
  updated_at: string;
  /**
   * Missing on records that creating or changing a comment gives back, since `COMMENT_COLUMNS`
   * does not ask for it.
   */
  author?: CommentAuthor | null;
}

/** A comment with the answers to it. */
export interface CommentNode extends CommentRecord {
  replies: CommentNode[];
}

/** Comments by what they are about. */
export type PageComments = Record<string, CommentNode[]>;

/** The unresolved top-level comments; replies do not count. */
export const countUnresolvedComments = (comments: PageComments): number =>
  Object.values(comments)
    .flat()
    .filter((comment) => !comment.is_resolved).length;

export interface NewComment {
  block_id: string;
  page_id: string;
  content: string;
  parent_comment_id?: string | null;
}

const COMMENT_COLUMNS =
  'id,block_id,page_id,parent_comment_id,content,is_resolved,resolved_by,resolved_at,created_by,created_at,updated_at';

/**
 * The path is appended as it is, so it must begin with a slash and have its ids encoded by the
 * caller.
 */
async function fetchCommentApi(path: string): Promise<CommentRecord[]> {
  const reply = await apiFetch(`/v1/comments${path}`);
  if (!reply.ok) {
    throw await readApiError(reply, (status) => `Comment request failed with status ${status}`);
  }
  // A reply can have a good status and still say here that comments are unavailable. Throwing
  // keeps its body from being taken for the real list.
  if (reply.headers.get('X-TalvoMindra-Comments-Available') === 'false') {
    throw new Error('Comments are temporarily unavailable. Try again later.');
  }
  // A body that is not JSON becomes null and then fails the array check, so both kinds of
  // unreadable reply end in the same message.
  const comments: unknown = await reply.json().catch(() => null);
  if (!Array.isArray(comments)) throw new Error('The comment response could not be read. Try again.');
  return comments;
}

/** Comments with their answers. One whose parent is gone stands on the top level. */
export function buildCommentTree(comments: readonly CommentRecord[]): CommentNode[] {
  // All nodes exist before any is linked, so an answer may come before its parent in the list. The
  // records are copied, which leaves the input without `replies`.
  const nodes = new Map(comments.map((comment): [string, CommentNode] => [comment.id, { ...comment, replies: [] }]));
  const roots: CommentNode[] = [];
  for (const node of nodes.values()) {
    // With a, b answering a, and c answering an absent x, the roots are a and c, and b lies in a's
    // replies. Roots and replies both keep the order of the input.
    const parent = node.parent_comment_id ? nodes.get(node.parent_comment_id) : undefined;
    (parent ? parent.replies : roots).push(node);
  }
  return roots;
}

async function getBlockComments(commentKey: string): Promise<CommentNode[]> {
  if (!commentKey) return [];
  try {
    return buildCommentTree(await fetchCommentApi(`/block/${encodeURIComponent(commentKey)}`));
  } catch (error) {
    // Unlike the page read, this one passes the failure on, so a caller can tell it from a block
    // without comments.
    logger.warn('[CommentService] Failed to load block comments:', error);
    throw error;
  }
}

const warned = new Set<string>();

/** Comments are reloaded often, so a failure is logged only once. */
function warnCommentLoadFailureOnce(kind: string, id: string, error: unknown): void {
  // The error's text is part of the key, so a page that fails in a new way is logged again.
  const key = [kind, id, errorText(error, '')].join(':');
  if (warned.has(key)) return;
  warned.add(key);
  logger.warn(`[CommentService] Failed to load ${kind} comments; returning empty comments:`, error);
}

/** The comments of a page by what they are about; none when they cannot be loaded. */
async function getPageComments(pageId: string): Promise<PageComments> {
  if (!pageId) return {};
  try {
    const comments = await fetchCommentApi(`/page/${encodeURIComponent(pageId)}`);
    // Comments are grouped before they are nested. An answer whose parent has another `block_id`
    // therefore stands on the top level of its own group.
    const keys = new Set(comments.map((comment) => comment.block_id));
    return Object.fromEntries(
      [...keys].map((key) => [key, buildCommentTree(comments.filter((comment) => comment.block_id === key))]),
    );
  } catch (error) {
    warnCommentLoadFailureOnce('page', pageId, error);
    return {};
  }
}

/** Views of one database ask at the same moment, and share the request. */
const openThreadCounts = createSharedRequest({
  lifetime: 0,
  async load(pageIds: readonly string[]): Promise<Record<string, number>> {
    const { data, error } = await comments()
      .select('block_id')
      .in('page_id', [...pageIds])
      .is('parent_comment_id', null)
      .eq('is_resolved', false);
    if (error) throw error;
    // Rows for k1, k1 and k2 give 2 for k1 and 1 for k2. A block without open threads has no entry
    // at all, so readers must treat a missing key as zero.
    const counts: Record<string, number> = {};
    for (const { block_id } of data ?? []) counts[block_id] = (counts[block_id] ?? 0) + 1;
    return counts;
  },
});

/**
 * `doing` and `done` serve the log lines alone, as in "creating" and "Created".
 */
async function write<Result>(
  doing: string,
  done: string,
  work: () => PromiseLike<Pick<BackendResult<Result>, 'data' | 'error'>>,
): Promise<Result> {
  try {
    const { data, error } = await work();
    // The client hands errors back as a value; throwing makes the surrounding `makeOnce` see a
    // rejection.
    if (error) throw error;
    logger.debug(`[CommentService] ${done} comment:`, data);
    return data;
  } catch (error) {
    logger.error(`[CommentService] Error ${doing} comment:`, error);
    throw error;
  }
}

const comments = () => BackendClient.from<CommentRecord>('comments');
const now = () => new Date().toISOString();

/**
 * `values` is a function so that the user and the times are looked up when the update is built.
 * `updated_at` is spread in last and wins over one that `values` might give.
 */
async function changeComment(doing: string, done: string, id: string, values: () => Promise<object> | object) {
  const comment = await makeOnce((change) =>
    write(doing, done, async () =>
      comments()
        .update({ ...(await values()), updated_at: now() })
        .eq('id', id)
        .setHeader(...nameHeader(change))
        .select(COMMENT_COLUMNS)
        .single(),
    ),
  );
  // An answer can lack both an error and a row; callers are promised a record, so that counts as a
  // failure.
  if (!comment) throw new Error('The comment was not returned');
  return comment;
}

async function createComment({ block_id, page_id, content, parent_comment_id }: NewComment): Promise<CommentRecord> {
  // The user is looked up before `makeOnce`, so a failure here ends the call before anything is
  // sent.
  const created_by = await requireUserId();
  const values = {
    block_id,
    page_id,
    content: storableText(content),
    parent_comment_id: parent_comment_id ?? null,
    created_by,
  };
  // The name of the change becomes the comment's id. If the same change is sent twice, the upsert
  // meets the row it already wrote instead of adding a second comment.
  const comment = await makeOnce((change) =>
    write('creating', 'Created', () =>
      comments()
        .upsert({ id: change.name, ...values })
        .setHeader(...nameHeader(change))
        .select(COMMENT_COLUMNS)
        .single(),
    ),
  );
  if (!comment) throw new Error('The new comment was not returned');
  return comment;
}

const updateComment = (id: string, content: string): Promise<CommentRecord> =>
  changeComment('updating', 'Updated', id, () => ({ content: storableText(content) }));

/**
 * The three fields change together: who and when are filled in with `is_resolved` here, and
 * emptied again by `unresolveComment`.
 */
const resolveComment = (id: string): Promise<CommentRecord> =>
  changeComment('resolving', 'Resolved', id, async () => ({
    is_resolved: true,
    resolved_by: await requireUserId(),
    resolved_at: now(),
  }));

const unresolveComment = (id: string): Promise<CommentRecord> =>
  changeComment('unresolving', 'Unresolved', id, () => ({ is_resolved: false, resolved_by: null, resolved_at: null }));

/** A comment's replies are deleted with it. */
async function deleteComment(id: string): Promise<true> {
  // No rows are asked back, so an id that matches nothing is not told apart from a comment that
  // was deleted.
  await makeOnce((change) =>
    write('deleting', 'Deleted', () =>
      comments()
        .delete()
        .eq('id', id)
        .setHeader(...nameHeader(change)),
    ),
  );
  return true;
}

export type CommentChange = 'insert' | 'update' | 'delete';

/** Follows the comments of a page, as `subscribeToTable` does. */
function subscribeToComments(
  pageId: string,
  onChange: (kind: CommentChange, comment: Partial<CommentRecord>) => void,
  read: (wasLost: boolean) => void,
): () => void {
  const kinds = { INSERT: 'insert', UPDATE: 'update', DELETE: 'delete' } as const;
  return subscribeToTable(
    { channel: `comments-${pageId}`, table: 'comments', filter: `page_id=eq.${pageId}` },
    (change) => {
      // `new` can be missing or an empty object, as for a deletion; then `old` is passed on. It
      // may hold little more than an id, which is why `onChange` takes a partial record.
      const row = change.new && Object.keys(change.new).length > 0 ? change.new : change.old;
      onChange(kinds[change.eventType], row);
    },
    read,
  );
}

/** What people say about pages and cells. */
export const CommentService = {
  getBlockComments,
  getPageComments,
  /** The unresolved top-level comments of several pages, counted by what they are about, in one request. */
  countOpenThreads: openThreadCounts.get,
  createComment,
  updateComment,
  deleteComment,
  resolveComment,
  unresolveComment,
  subscribeToComments,
};
