/*
 * Searches the rows that can be linked to one row and links the chosen ones. Typed text becomes
 * the search only after a short pause; search and sort order are part of the query key, so each
 * combination loads its own pages. Scrolling to the end of the list fetches the next page. A
 * single mutation takes a list of ids, whether one row, the first ten or all loaded rows are
 * linked, and closes the dialog when it succeeds. The caller owns the sort order and draws the
 * rows that are already linked.
 */
import { keepPreviousData, useInfiniteQuery, useMutation } from '@tanstack/react-query';
import { FileText } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { RelationEngine, type RelationListOptions } from '../../../data/computed/RelationEngine';
import {
  Button,
  Dialog,
  DialogContent,
  DialogTitle,
  focusNeighbor,
  Input,
  NativeSelect,
  Spinner,
  StateLine,
} from '../../../kit';
import { handOverFocus } from '../../../kit/hand/focusHandover';
import { errorText } from '../../../shared/errorText';
import { formatDateForDisplay } from '../../engine/values/format';
import styles from './linkDialog.module.css';
import { orderOfSort, RELATION_SORT_OPTIONS } from './relationSort';

/**
 * Also decides when "End of results" appears: only with more than 20 rows, so a list that fits on
 * one page does not show it.
 */
const PAGE_SIZE = 20;
const RELATION_SEARCH_DELAY_MS = 200;
/**
 * The placeholder and the button's label spell out the number 10, so they have to change along
 * with this.
 */
const RELATION_QUICK_ADD_COUNT = 10;

interface RelationLinkDialogProps {
  rowId: string;
  propertyId: string;
  /** Also orders the linked rows. */
  sort: string;
  onSortChange: (sort: string) => void;
  /**
   * Called after a successful link, and when the dialog asks to change its open state, which is
   * fixed to open here.
   */
  onClose: () => void;
  /** The rows that are linked already. */
  children: ReactNode;
}

/**
 * Rows of the previous key stay visible as placeholder data while a new search runs, which keeps
 * the list from flashing empty. A failure shows at once because nothing is retried, and results
 * are dropped as soon as no dialog uses them, so reopening asks again.
 */
function useAvailablePages(rowId: string, propertyId: string, options: RelationListOptions) {
  return useInfiniteQuery({
    queryKey: ['available-pages', rowId, propertyId, options],
    // The engine's own cache is switched off, which leaves the query client alone to decide what
    // is reused.
    queryFn: ({ pageParam }) =>
      RelationEngine.getAvailablePages(rowId, propertyId, {
        ...options,
        limit: PAGE_SIZE,
        cursor: pageParam || null,
        useCache: false,
      }),
    initialPageParam: '',
    // A null or undefined cursor tells the query that there is no further page, which turns
    // hasNextPage off and removes the marker at the end of the list.
    getNextPageParam: ({ nextCursor }) => nextCursor,
    placeholderData: keepPreviousData,
    retry: false,
    networkMode: 'always',
    refetchOnReconnect: true,
    gcTime: 0,
  });
}

/** Calls back when it is scrolled into view. */
function EndOfList({ onReach }: { onReach: () => unknown }) {
  const marker = useRef<HTMLLIElement>(null);
  useEffect(() => {
    // An observer reports once as soon as it starts to observe. The marker is taken out during a
    // fetch and put back afterwards, so if a short page leaves it in view, the next page loads
    // without any scrolling.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onReach());
    if (marker.current) observer.observe(marker.current);
    return () => observer.disconnect();
  }, [onReach]);
  return <li ref={marker} className={styles.end} aria-hidden />;
}

/** Finds rows of the related database and links them. */
export default function RelationLinkDialog({
  rowId,
  propertyId,
  sort,
  onSortChange,
  onClose,
  children,
}: RelationLinkDialogProps) {
  // Follows each keystroke for the field, while the search below follows only after the delay and
  // is what the query sees.
  const [text, setText] = useState('');
  const [search, setSearch] = useState('');
  const searchField = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Each keystroke cancels the timer before it. Typing "a" and then "ab" within 200 ms searches
    // only for "ab". Trimming means that a space at the end does not start another search.
    const timer = setTimeout(() => setSearch(text.trim()), RELATION_SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [text]);

  const list = useAvailablePages(rowId, propertyId, { search, ...orderOfSort(sort) });
  // All pages loaded so far, in one list. It grows while scrolling, and with it the number in "Add
  // all visible".
  const pages = list.data?.pages.flatMap(({ results }) => results) ?? [];
  // Covers three phases: the typed text is not the search yet, nothing has loaded so far, or the
  // rows shown belong to the previous search. The first matters because the query does not know of
  // the new text until the delay is over.
  const isSearching = text.trim() !== search || list.isPending || list.isPlaceholderData;
  // A failure leaves the dialog open with the error below the list, so the same rows can be tried
  // again.
  const link = useMutation({
    mutationFn: (ids: string[]) => RelationEngine.linkPages(rowId, ids, propertyId),
    onSuccess: onClose,
  });
  // While a search runs, the list still shows the rows of the one before.
  const canAddMany = pages.length > 0 && !isSearching && !link.isPending;
  // Takes rows in the order shown. If fewer are loaded than asked for, slice returns what there
  // is: 4 rows and a count of 10 link 4.
  const linkFirst = (count: number) => link.mutate(pages.slice(0, count).map(({ id }) => id));

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Uses the same condition as the buttons in the footer, so the shortcut cannot link rows of an
    // outdated search or start a second link while one is running.
    if (event.key === 'Enter' && event.ctrlKey && canAddMany) linkFirst(RELATION_QUICK_ADD_COUNT);
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    // Keeps the arrows from moving the caret in the field or scrolling the list.
    event.preventDefault();
    // Collected on each key press, since the results change. The elements come in document order,
    // so the search field is first and the arrow down leads from it to the first result.
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, li > button')];
    focusNeighbor(stops, event.key === 'ArrowDown' ? 1 : -1, { wrap: false });
  };

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent ref={handOverFocus} isolated initialFocus={searchField} className={styles.dialog}>
        <header className={styles.head}>
          <DialogTitle>Link to page</DialogTitle>
          <NativeSelect
            aria-label="Sort pages"
            options={RELATION_SORT_OPTIONS}
            value={sort}
            onValueChange={onSortChange}
          />
        </header>
        <div className={styles.linked}>{children}</div>
        <search className={styles.finder} onKeyDown={onKeyDown}>
          <Input
            ref={searchField}
            type="search"
            aria-label="Search pages"
            placeholder="Search pages... (Ctrl+Enter to add first 10)"
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
          {isSearching && <Spinner className={styles.searching} />}
          <ul className={styles.results}>
            {!list.error &&
              pages.map(({ id, title, created_time }) => (
                <li key={id}>
                  <button type="button" disabled={link.isPending} onClick={() => link.mutate([id])}>
                    <FileText aria-hidden />
                    <span>{title || 'Untitled'}</span>
                    <time>{formatDateForDisplay(created_time)}</time>
                  </button>
                </li>
              ))}
            {list.hasNextPage && !list.isFetching && !list.error && <EndOfList onReach={list.fetchNextPage} />}
            <li>
              <StateLine
                state={list.error ? 'failed' : 'empty'}
                className={styles.status}
                retryText="Retry search"
                isRetrying={list.isFetching}
                onRetry={list.error ? list.refetch : undefined}
              >
                {list.error
                  ? errorText(list.error, 'Unable to load related pages. Please retry.')
                  : pages.length === 0
                    ? (isSearching && 'Searching...') || (search ? 'No pages found' : 'No available pages')
                    : (list.isFetchingNextPage && 'Loading more...') ||
                      (!list.hasNextPage && pages.length > PAGE_SIZE && 'End of results')}
              </StateLine>
            </li>
          </ul>
        </search>
        {link.error && (
          <p role="alert" className={styles.failure}>
            {errorText(link.error, 'Unable to link this page.')}
          </p>
        )}
        {!list.error && pages.length > 1 && (
          <footer className={styles.foot}>
            <Button
              variant="outline"
              size="sm"
              disabled={!canAddMany}
              onClick={() => linkFirst(RELATION_QUICK_ADD_COUNT)}
            >
              Add first 10 results
            </Button>
            <Button variant="outline" size="sm" disabled={!canAddMany} onClick={() => linkFirst(pages.length)}>
              Add all visible ({pages.length})
            </Button>
          </footer>
        )}
      </DialogContent>
    </Dialog>
  );
}
