/*
 * Loads the pages that a link can lead to, filters them by the typed text and reports the one that
 * is clicked or taken with Enter. Loading runs on mount and again after a retry; typing filters
 * only what is already there. The search text, the loaded pages and the error together decide
 * whether the list or a loading, failed or empty line is shown.
 */
import { Database, FileText } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { PageIcon } from '../../comments/PageIcon';
import { PageService } from '../../data/pages/PageService';
import { getMergedPageMetadata } from '../../data/pages/pageFlags';
import { cx } from '../../kit/cx';
import { Input } from '../../kit/Input';
import popup from '../../kit/popup.module.css';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import styles from './PageLinkPicker.module.css';
import { characterIcon, findLinkablePages, getPageLinkIcon, getPageLinkTitle } from './pageLinks';

/** Pages and databases, and the rows of the home database: those are the pages that the sidebar's "+" makes. */
async function loadLinkTargets(): Promise<PageRecord[]> {
  // The second request needs the id of the home database from the first, so they run in turn. If
  // either fails, the whole load fails.
  const pages = await PageService.getAllPages({ types: ['page', 'database'], limit: 500 });
  const home = pages.find((page) => getMergedPageMetadata(page).is_talvodocs_home === true);
  if (!home) return pages;
  return pages.concat(await PageService.getAllPages({ types: ['database_row'], parentId: home.id, limit: 500 }));
}

interface PageChoicesProps {
  search: RefObject<HTMLInputElement | null>;
  /** Names the search field. */
  label: string;
  isOffered?: (page: PageRecord) => boolean;
  onChoose: (page: PageRecord) => void;
  /** Stands between the field and the pages. */
  children?: ReactNode;
}

/** The search field of a picker and the pages that match it. */
export function PageChoices({ search, label, isOffered = () => true, onChoose, children }: PageChoicesProps) {
  const [wanted, setWanted] = useState('');
  // Enter can come before the pages do.
  const [hasEntered, setEntered] = useState(false);
  // Null means not loaded yet, which shows the loading line; an empty array means loaded with
  // nothing to offer.
  const [pages, setPages] = useState<PageRecord[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const hasFailed = error !== null;
  // Depends on the failure alone: retrying sets the error to null, which runs this again. The
  // cleanup makes a late answer to an abandoned load go unheard.
  useEffect(() => {
    if (hasFailed) return;
    let isCurrent = true;
    loadLinkTargets().then(
      (found) => isCurrent && setPages(found),
      (reason: unknown) => isCurrent && setError(errorText(reason, 'Could not load pages.')),
    );
    return () => {
      isCurrent = false;
    };
  }, [hasFailed]);

  const found = pages && findLinkablePages(pages.filter(isOffered), wanted);
  // Sees the matches and callback of the latest render without making the effect depend on them.
  // The flag is lowered first, so another Enter counts again, even where nothing matched.
  const chooseFirst = useEffectEvent(() => {
    setEntered(false);
    if (found?.[0]) onChoose(found[0]);
  });
  // With Enter pressed during loading, the first run finds no pages and does nothing; their
  // arrival runs it again and chooses the first match.
  useEffect(() => {
    if (hasEntered && pages) chooseFirst();
  }, [hasEntered, pages]);

  return (
    <>
      <Input
        ref={search}
        type="search"
        placeholder="Search pages"
        aria-label={label}
        value={wanted}
        onChange={(event) => {
          // Typing on withdraws an Enter that still waits for the pages, as it was meant for the
          // earlier text.
          setWanted(event.target.value);
          setEntered(false);
        }}
        onKeyDown={({ key }) => {
          if (key === 'Enter' && wanted.trim()) setEntered(true);
        }}
      />
      {children}
      {hasFailed ? (
        <StateLine state="failed" className={styles.message} onRetry={() => setError(null)}>
          {error}
        </StateLine>
      ) : !found ? (
        <StateLine state="loading" className={styles.message}>
          Loading pages...
        </StateLine>
      ) : found.length === 0 ? (
        <StateLine state="empty" className={styles.message}>
          {wanted.trim() ? 'No pages match that search.' : 'No pages available to link.'}
        </StateLine>
      ) : (
        <FoundPages pages={found} onChoose={onChoose} />
      )}
    </>
  );
}

function FoundPages({ pages, onChoose }: { pages: PageRecord[]; onChoose: (page: PageRecord) => void }) {
  return (
    <ul className={styles.pages}>
      {pages.map((page) => {
        // A row of the home database is no database itself, so it is labelled as a page.
        const isDatabase = page.type === 'database';
        return (
          <li key={page.id}>
            <button type="button" className={cx(popup.line, styles.page)} data-page onClick={() => onChoose(page)}>
              <PageIcon
                size="list"
                icon={characterIcon(getPageLinkIcon(page))}
                fallback={isDatabase ? <Database /> : <FileText />}
              />
              <span className={popup.lineTitle}>{getPageLinkTitle(page)}</span>
              <span className={popup.lineNote}>{isDatabase ? 'Database' : 'Page'}</span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
