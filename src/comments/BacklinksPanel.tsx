/*
 * Shows which pages link to a page, either as a section that can be opened or as a count in the
 * page header. The section reads its links only once it is opened; the header reads at once, as
 * the count decides whether it appears. The first read and the later updates pass through one
 * function that stores the links together with their page id. A second hook watches the sources of
 * the links shown and drops the cached links when one is trashed.
 */
import { ArrowRight, ChevronRight, FileText, Link2 } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { type Backlink, BacklinkService } from '../data/comments/BacklinkService';
import { subscribeToTable } from '../data/live/tableChanges';
import { cx, StateLine } from '../kit';
import styles from './BacklinksPanel.module.css';
import { PageIcon } from './PageIcon';

/**
 * Without onNavigate the links are still listed, but pressing one does nothing.
 */
export interface BacklinksPanelProps {
  pageId: string;
  onNavigate?: (pageId: string) => void;
  /** In the page header the panel is there only when there is something to show. */
  variant?: 'section' | 'pageHeader';
}

/**
 * The page id tells whose links these are, so a result for the page shown before can be
 * recognized. The failure flag sets a failed read apart from a page without links, since both have
 * an empty list.
 */
interface Loaded {
  pageId: string;
  backlinks: Backlink[];
  hasFailed: boolean;
}

/**
 * A link type that is not listed here is labelled "Linked from".
 */
const LINK_KINDS: Readonly<Record<string, string>> = { mention: 'Mentioned in', relation: 'Related from' };

/** The links to a page, read again each time the panel is opened, and followed while it is. */
function useBacklinks(pageId: string, isExpanded: boolean, isWanted: boolean, attempt: number): Loaded | null {
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads them again
  useEffect(() => {
    if (!isWanted) return;
    // Each run of the effect has its own flag, so a slow answer for an earlier page or attempt
    // cannot overwrite a newer one.
    let isCurrent = true;
    // The flag defaults to false, so a later delivery of links alone also clears an earlier
    // failure.
    const show = (backlinks: Backlink[], hasFailed = false) => {
      if (isCurrent) setLoaded({ pageId, backlinks, hasFailed });
    };
    BacklinkService.getBacklinks(pageId).then(show, (error: unknown) => {
      console.error('Error loading backlinks:', error);
      show([], true);
    });
    // Following the own links lasts as long as the links are wanted; the subscription is added
    // only while the panel is open, so a closed header does without it.
    const stopFollowing = BacklinkService.followOwnLinks(pageId, show);
    const unsubscribe = isExpanded ? BacklinkService.subscribeToBacklinks(pageId, show) : undefined;
    return () => {
      isCurrent = false;
      stopFollowing();
      unsubscribe?.();
    };
  }, [pageId, isExpanded, isWanted, attempt]);
  // After a change of page the state still holds the old links until the new ones arrive. Giving
  // null meanwhile shows the loading state rather than another page's links. A retry on the same
  // page keeps the failed result until the new answer.
  return loaded?.pageId === pageId ? loaded : null;
}

/** Reads the links again when a page that they come from goes to the trash: its mentions stay, for when it returns. */
function useTrashedSources(loaded: Loaded | null): void {
  useEffect(() => {
    // A page without links needs no channel. As the effect depends on the loaded result, each new
    // result subscribes again and compares with the current list.
    if (!loaded?.backlinks.length) return;
    const { pageId, backlinks } = loaded;
    const readAgain = () => BacklinkService.invalidateCache(pageId);
    const channel = `backlinks-trash-${pageId}`;
    // The filter lets through updates to any trashed block, so the id is checked against the
    // source pages. After a lost connection such an update may have been missed, and the links are
    // read again without a check.
    return subscribeToTable(
      { channel, table: 'blocks', event: 'UPDATE', filter: 'in_trash=eq.true' },
      ({ new: { id } }) => {
        if (backlinks.some((link) => link.source_page_id === id)) readAgain();
      },
      (wasLost) => wasLost && readAgain(),
    );
  }, [loaded]);
}

/** Which pages point at this one. */
export function BacklinksPanel({ pageId, onNavigate, variant = 'section' }: BacklinksPanelProps) {
  const isHeader = variant === 'pageHeader';
  const contentId = useId();
  const [isExpanded, setIsExpanded] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const loaded = useBacklinks(pageId, isExpanded, isHeader || isExpanded, attempt);
  useTrashedSources(loaded);
  const backlinks = loaded?.backlinks ?? [];
  const count = backlinks.length;
  // This return must stay below the hooks, which React needs in the same order on each render. A
  // read that is unfinished or failed also counts zero links, so the header stays hidden then too.
  if (isHeader && count === 0) return null;

  return (
    <section className={cx(styles.panel, isHeader && styles.header)}>
      <button
        type="button"
        className={styles.toggle}
        aria-expanded={isExpanded}
        aria-controls={isExpanded ? contentId : undefined}
        onClick={() => setIsExpanded(!isExpanded)}
      >
        <ChevronRight className={styles.chevron} aria-hidden />
        <Link2 aria-hidden />
        {isHeader ? `${count} ${count === 1 ? 'backlink' : 'backlinks'}` : 'Backlinks'}
        {!isHeader && count > 0 && <span className={styles.count}>{count}</span>}
      </button>
      {isExpanded && (
        <div id={contentId} className={styles.content}>
          {!loaded ? (
            <StateLine state="loading">Loading backlinks...</StateLine>
          ) : loaded.hasFailed ? (
            <StateLine state="failed" onRetry={() => setAttempt(attempt + 1)}>
              Failed to load backlinks
            </StateLine>
          ) : count === 0 ? (
            <>
              <p>No pages link to this page yet.</p>
              <p className={styles.hint}>Create a link using @ mentions or database relations.</p>
            </>
          ) : (
            <ul className={styles.list}>
              {backlinks.map((link) => (
                <li key={`${link.source_page_id} ${link.source_block_id} ${link.link_type}`}>
                  <button type="button" className={styles.link} onClick={() => onNavigate?.(link.source_page_id)}>
                    <PageIcon size="list" icon={link.source_page_icon} fallback={<FileText />} />
                    <span className={styles.title}>{link.source_page_title || 'Untitled'}</span>
                    <span className={styles.kind}>{LINK_KINDS[link.link_type] ?? 'Linked from'}</span>
                    <ArrowRight className={styles.arrow} aria-hidden />
                  </button>
                </li>
              ))}
            </ul>
          )}
        </div>
      )}
    </section>
  );
}
