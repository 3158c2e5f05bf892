/*
 * Shows two numbers for a page: its unresolved comments and its mentions. loadActivity fetches
 * both at once, and followComments is given that loader together with the state setter.
 */
import { AtSign, MessageSquare } from 'lucide-react';
import { useEffect, useState } from 'react';
import { CommentService, countUnresolvedComments } from '../data/comments/CommentService';
import { followComments } from '../data/comments/followComments';
import { MentionService } from '../data/comments/MentionService';
import styles from './PageActivitySummary.module.css';

const NOTHING = { pageId: '', comments: 0, mentions: 0 };

async function loadActivity(pageId: string): Promise<typeof NOTHING> {
  const [comments, mentions] = await Promise.all([
    CommentService.getPageComments(pageId),
    MentionService.getMentionsOnPage(pageId),
  ]);
  // The page's id travels with the numbers, so that the component can tell whose they are.
  return { pageId, comments: countUnresolvedComments(comments), mentions: mentions.length };
}

/** How many open comments and mentions a page has; nothing when it has none. */
export function PageActivitySummary({ pageId }: { pageId: string }) {
  const [activity, setActivity] = useState(NOTHING);
  // If either request fails, the whole load counts as NOTHING and no error is shown.
  useEffect(() => followComments(pageId, () => loadActivity(pageId).catch(() => NOTHING), setActivity), [pageId]);

  // After a change of page the state still holds the previous page's numbers, which must not
  // appear under the new one.
  const { comments, mentions } = activity.pageId === pageId ? activity : NOTHING;
  if (comments === 0 && mentions === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: two numbers are no set of form fields.
    <div role="group" aria-label="Page activity" className={styles.summary}>
      {comments > 0 && (
        <span title={`${comments} active comments`}>
          <MessageSquare aria-hidden />
          {comments}
        </span>
      )}
      {mentions > 0 && (
        <span title={`${mentions} mentions`}>
          <AtSign aria-hidden />
          {mentions}
        </span>
      )}
    </div>
  );
}
