import { Calendar, FileText, UserRound } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { type MentionKind, MentionService, type MentionTarget } from '../data/comments/MentionService';
import { cx, Floating } from '../kit';
import popupStyles from '../kit/popup.module.css';
import { StateLine } from '../kit/States';
import { useChoiceInText } from '../kit/useChoiceInText';
import styles from './MentionPopup.module.css';
import { PageIcon } from './PageIcon';

export interface MentionPopupProps {
  /** The page that one writes in, which is hardly ever meant. */
  pageId?: string | undefined;
  /** What was typed after the "@". */
  query: string;
  /** Just below the line, in pixels of the window. */
  position: { top: number; left: number };
  /** Enter was pressed before there were results: the first one is chosen as soon as it is known. */
  isChoosing?: boolean;
  onSelect: (target: MentionTarget) => void;
  /** There is none to choose. */
  onNothing?: () => void;
  onClose: () => void;
}

const KINDS = [
  { kind: 'page', label: 'Page', icon: <FileText /> },
  { kind: 'person', label: 'Person', icon: <UserRound /> },
  { kind: 'date', label: 'Date', icon: <Calendar /> },
] as const;
const SEARCH_DELAY_MS = 150;
const LIMIT = 8;
const LINE_GAP = 5;
const LINE_HEIGHT = 28 + LINE_GAP;
/** With room for a full list below the line it opens there, else above, and does not move as results come and go. */
const PLACE = { gap: 0, enough: 380 };

interface SearchResult {
  search: string;
  results: MentionTarget[];
}

/** Searches as the user types. A response counts only while it belongs to the latest query. */
function useMentionSearch(query: string, kind: MentionKind, isChoosing: boolean, pageId?: string): SearchResult | null {
  const search = `${kind} ${query}`;
  const [result, setResult] = useState<SearchResult | null>(null);
  useEffect(() => {
    let isCurrent = true;
    const show = (results: MentionTarget[]) => isCurrent && setResult({ search, results });
    const timer = setTimeout(
      () => {
        MentionService.searchTargets(query, kind, LIMIT, pageId).then(show, (error: unknown) => {
          console.error('Error searching mentions:', error);
          show([]);
        });
      },
      isChoosing ? 0 : SEARCH_DELAY_MS,
    );
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [query, kind, search, isChoosing, pageId]);
  return result?.search === search ? result : null;
}

/** The picker that opens when "@" is typed. The text keeps the focus, so keys are read wherever they are pressed. */
export function MentionPopup(props: MentionPopupProps) {
  const { pageId, query, position, isChoosing = false, onSelect, onNothing, onClose } = props;
  const listId = useId();
  const [kindIndex, setKindIndex] = useState(0);
  const { kind, icon } = KINDS[kindIndex] ?? KINDS[0];
  const result = useMentionSearch(query, kind, isChoosing, pageId);
  const results = result?.results ?? [];
  const [chosen, setChosen] = useState({ result, index: 0 });
  const selected = chosen.result === result ? chosen.index : 0;
  const select = (index: number) => setChosen({ result, index });
  useChoiceInText(listId, results[selected] && `${listId}-${selected}`);

  const choose = (target: MentionTarget) => {
    onSelect(target);
    onClose();
  };
  const chooseFirst = useEffectEvent(() => {
    const [first] = results;
    if (first) choose(first);
    else onNothing?.();
  });
  useEffect(() => {
    if (isChoosing && result) chooseFirst();
  }, [isChoosing, result]);
  const step = (distance: number, index: number, count: number) =>
    count === 0 ? 0 : (index + distance + count) % count;

  const onKey = (event: KeyboardEvent) => {
    if (isChoosing && event.key !== 'Escape') return;
    // The text notes that it was pressed.
    if (event.key === 'Enter' && !result) return;
    const target = results[selected];
    // With nothing to choose, these keys belong to the text: "@" may be part of what is written.
    if (!target && ['Enter', 'ArrowDown', 'ArrowUp'].includes(event.key)) {
      onClose();
      return;
    }
    if (event.key === 'Escape') onClose();
    else if (event.key === 'ArrowDown') select(step(1, selected, results.length));
    else if (event.key === 'ArrowUp') select(step(-1, selected, results.length));
    else if (event.key === 'Tab') setKindIndex(step(event.shiftKey ? -1 : 1, kindIndex, KINDS.length));
    else if (event.key === 'Enter' && target) choose(target);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const latestOnKey = useRef(onKey);
  useLayoutEffect(() => {
    latestOnKey.current = onKey;
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => latestOnKey.current(event);
    // Capture phase: the editor has its own handlers for these keys.
    document.addEventListener('keydown', listener, true);
    return () => document.removeEventListener('keydown', listener, true);
  }, []);

  /** The line may be scrolled into view only after it was measured. */
  const findLine = () => {
    const text = document.activeElement?.closest('.rich-text-editor')?.getBoundingClientRect();
    const bottom = text ? text.bottom + LINE_GAP : position.top;
    return { top: bottom - LINE_HEIGHT, bottom, left: position.left, right: position.left };
  };

  return (
    <Floating
      anchor={findLine}
      placement={PLACE}
      onOutsidePress={onClose}
      className={cx('mention-popup', popupStyles.surface, styles.popup)}
    >
      <div role="tablist" aria-label="What to mention" className={styles.tabs}>
        {KINDS.map((entry, index) => (
          <button
            key={entry.kind}
            type="button"
            role="tab"
            tabIndex={-1}
            aria-selected={index === kindIndex}
            className={styles.tab}
            // The text must keep the focus.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => setKindIndex(index)}
          >
            {entry.label}
          </button>
        ))}
      </div>
      <p className={styles.query}>{query || `Search ${kind}s...`}</p>
      <div role="listbox" id={listId} aria-label={`${kind}s`} className={styles.results}>
        {results.map((target, index) => (
          <button
            key={target.id}
            id={`${listId}-${index}`}
            type="button"
            ref={index === selected ? scrollIntoList : undefined}
            role="option"
            tabIndex={-1}
            aria-selected={index === selected}
            className={styles.result}
            onPointerMove={() => index !== selected && select(index)}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(target)}
          >
            <PageIcon size="list" icon={target.icon} fallback={icon} />
            <span className={styles.title}>{target.title}</span>
            {target.subtitle && <span className={styles.subtitle}>{target.subtitle}</span>}
          </button>
        ))}
      </div>
      {results.length === 0 && (
        <StateLine state={result ? 'empty' : 'loading'} className={styles.status}>
          {result ? `No ${kind}s found` : 'Searching...'}
        </StateLine>
      )}
      <footer className={styles.footer}>
        <span>
          <kbd>Tab</kbd> to switch type
        </span>
        <span>
          <kbd>Enter</kbd> to select
        </span>
      </footer>
    </Floating>
  );
}

function scrollIntoList(option: HTMLElement | null): void {
  option?.scrollIntoView?.({ block: 'nearest' });
}
