/*
 * Lets the user choose the Mindras that go along with text messages. Opening the popover enables a
 * paged query, whose pages are merged into one list of checkboxes. The selection itself lives in
 * `chatStore`, so ticking a box writes a new list of ids there and the component renders from what
 * comes back. Once the last page has arrived, an effect removes selected ids that no page
 * contains.
 */
import { useInfiniteQuery } from '@tanstack/react-query';
import { Brain } from 'lucide-react';
import { useEffect } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button, Checkbox, Popover, StateLine, usePopover } from '../../kit';
import { logger } from '../../shared/logger';
import { mindraService } from '../mindras/mindraService';
import { chatStore, useChat } from './chatStore';
import styles from './MainChat.module.css';

/**
 * Applied by disabling the unticked boxes once five are ticked. The ticked ones stay usable, so a
 * choice can still be exchanged.
 */
const MAX_SELECTED = 5;

/**
 * Replaces the whole list, so callers pass the complete new selection and not a single id.
 */
const select = (selectedMindraIds: string[]) => chatStore.setState({ selectedMindraIds });

/** Chooses the Mindras that travel with the next message. They load when the panel is first opened. */
export function MindraPanel({ isEnabled }: { isEnabled: boolean }) {
  const { showNotification } = useNotification();
  const { isOpen, trigger, popover } = usePopover();
  const selected = useChat((state) => state.selectedMindraIds);
  // Any activity in the chat locks the boxes, and they open again when it is null.
  const isBusy = useChat((state) => state.activity !== null);
  const query = useInfiniteQuery({
    ...READ_ONCE,
    queryKey: ['chatMindras'],
    queryFn: ({ pageParam: offset }) => mindraService.listMindras({ scope: 'app', offset, limit: 100 }),
    initialPageParam: 0,
    // Null tells the query that no page follows and makes `hasNextPage` false, which the clean-up
    // of the selection below waits for.
    getNextPageParam: ({ hasMore, nextOffset }) => (hasMore ? nextOffset : null),
    enabled: isOpen,
  });
  const { data, error, hasNextPage } = query;
  // Offset pages can overlap when the list changes between two requests, and a repeated id would
  // give two rows the same key. The Map keeps one entry for each id: pages with 1, 2 and 2, 3 give
  // 1, 2, 3. Before any data arrives it is built from undefined and is empty.
  const mindras = [...new Map(data?.pages.flatMap((page) => page.mindras).map((item) => [item.id, item])).values()];

  // An old message can name a Mindra that has since been deleted, and that could never be unticked.
  useEffect(() => {
    // A selected id that has not turned up yet may be on a later page, so nothing is dropped
    // before the last one is in.
    if (!data || hasNextPage) return;
    const known = selected.filter((id) => data.pages.some((page) => page.mindras.some((item) => item.id === id)));
    // `filter` makes a new array each time. Storing it when nothing was dropped would change
    // `selected` and run this effect again without end.
    if (known.length < selected.length) select(known);
  }, [data, hasNextPage, selected]);

  // Logged from an effect, so that an error is recorded when it appears and not again at each
  // render.
  useEffect(() => {
    if (error) logger.error('[AIChat] Could not load Mindras for AI chat:', error);
  }, [error]);

  // `fetchNextPage` resolves with the query's result even when the request fails, hence the check
  // of `isError` in place of a `catch`.
  const loadMore = async () => {
    if ((await query.fetchNextPage()).isError) showNotification({ message: 'Could not load more Mindras. Try again.' });
  };

  const count = selected.length;
  const caption = count > 0 ? `Use Mindras (${count})` : 'Use Mindras';
  return (
    <>
      <Button
        {...trigger}
        variant="ghost"
        className={styles.mindraButton}
        aria-label={`${caption}: Select Mindras for this chat${count > 0 ? `, ${count} selected` : ''}`}
      >
        <Brain aria-hidden />
        {caption}
      </Button>
      {isOpen && (
        <Popover {...popover} label="Mindras included with your message" width={320} placement={{ side: 'above' }}>
          <div className={styles.mindras}>
            <p>Selected Mindras are sent with each new text message to your current AI provider.</p>
            {!isEnabled && <p>Mindras are available for text responses, not image or video generation.</p>}
            {query.isPending && <StateLine state="loading">Loading your Mindras…</StateLine>}
            {query.isLoadingError && (
              <StateLine state="failed" retryText="Retry" onRetry={query.refetch}>
                Unable to load Mindras.
              </StateLine>
            )}
            {data && mindras.length === 0 && !hasNextPage && (
              <StateLine state="empty">No app Mindras are available.</StateLine>
            )}
            {mindras.map(({ id, name }) => (
              <label key={id} htmlFor={`chat-mindra-${id}`}>
                <Checkbox
                  id={`chat-mindra-${id}`}
                  checked={selected.includes(id)}
                  disabled={isBusy || !isEnabled || (count >= MAX_SELECTED && !selected.includes(id))}
                  onCheckedChange={(isOn) =>
                    select(isOn ? [...selected, id] : selected.filter((other) => other !== id))
                  }
                />
                {name}
              </label>
            ))}
            {hasNextPage && (
              <Button variant="outline" size="sm" busy={query.isFetchingNextPage} onClick={loadMore}>
                {query.isFetchingNextPage ? 'Loading more Mindras…' : 'Load more Mindras'}
              </Button>
            )}
          </div>
        </Popover>
      )}
    </>
  );
}
