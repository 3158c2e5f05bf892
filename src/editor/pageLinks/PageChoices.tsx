import { Database, FileText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { IconOrImage } from '../../comments/IconOrImage';
import { PageService } from '../../data/pages/PageService';
import { pageMetadata } from '../../data/pages/pageFlags';
import { cx } from '../../kit/cx';
import popup from '../../kit/popup.module.css';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import styles from './PageLinkPicker.module.css';
import { characterIcon, findLinkablePages, getPageLinkIcon, getPageLinkTitle } from './pageLinks';

/** Pages and databases, and the rows of the home database: those are the pages that the sidebar's "+" makes. */
async function loadLinkTargets(): Promise<PageRecord[]> {
  const pages = await PageService.getAllPages({ types: ['page', 'database'], limit: 500 });
  const home = pages.find((page) => pageMetadata(page).is_talvodocs_home === true);
  if (!home) return pages;
  return pages.concat(await PageService.getAllPages({ types: ['database_row'], parentId: home.id, limit: 500 }));
}

interface PageChoicesProps {
  /** The search text. */
  wanted: string;
  isOffered?: (page: PageRecord) => boolean;
  onChoose: (page: PageRecord) => void;
}

/** The pages of a picker that match its search. */
export function PageChoices({ wanted, isOffered = () => true, onChoose }: PageChoicesProps) {
  const [pages, setPages] = useState<PageRecord[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const hasFailed = error !== null;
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

  if (hasFailed) {
    return (
      <StateLine state="failed" className={styles.message} onRetry={() => setError(null)}>
        {error}
      </StateLine>
    );
  }
  if (!pages) {
    return (
      <StateLine state="loading" className={styles.message}>
        Loading pages...
      </StateLine>
    );
  }
  const found = findLinkablePages(pages.filter(isOffered), wanted);
  if (found.length === 0) {
    return (
      <StateLine state="empty" className={styles.message}>
        {wanted.trim() ? 'No pages match that search.' : 'No pages available to link.'}
      </StateLine>
    );
  }
  return (
    <ul className={styles.pages}>
      {found.map((page) => {
        const isDatabase = page.type === 'database';
        return (
          <li key={page.id}>
            <button type="button" className={cx(popup.line, styles.page)} data-page onClick={() => onChoose(page)}>
              <IconOrImage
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
