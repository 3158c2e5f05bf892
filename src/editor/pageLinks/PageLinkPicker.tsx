import { Database, FileText } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useId, useRef, useState } from 'react';
import { IconOrImage } from '../../comments/IconOrImage';
import { PageService } from '../../data/pages/PageService';
import { pageMetadata } from '../../data/pages/pageFlags';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent } from '../../kit/Dialog';
import { Input } from '../../kit/Input';
import { stepFocus } from '../../kit/keys';
import popup from '../../kit/popup.module.css';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import type { HistoryDirection } from '../model/history';
import { historyKey } from '../text/editing';
import styles from './PageLinkPicker.module.css';
import { characterIcon, findLinkablePages, getPageLinkIcon, getPageLinkTitle, type PageLinkVariant } from './pageLinks';

const VARIANTS: ReadonlyArray<{ variant: PageLinkVariant; name: string }> = [
  { variant: 'simple', name: 'Simple link' },
  { variant: 'preview', name: 'Preview card' },
];

interface PageLinkPickerProps {
  isOpen: boolean;
  variant: PageLinkVariant;
  onVariantChange: (variant: PageLinkVariant) => void;
  onChoose: (page: PageRecord) => void;
  onClose: () => void;
  /** Undo and redo, as long as nothing was typed here. */
  onHistory: (direction: HistoryDirection) => void;
}

/** Where a link leads to, and how it looks. */
export function PageLinkPicker({ isOpen, onClose, ...choice }: PageLinkPickerProps) {
  const search = useRef<HTMLInputElement>(null);
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        aria-label="Link to page"
        closeLabel="Close link page"
        className={styles.panel}
        initialFocus={search}
        finalFocus={false}
      >
        <Choice {...choice} search={search} />
      </DialogContent>
    </Dialog>
  );
}

type ChoiceProps = Omit<PageLinkPickerProps, 'isOpen' | 'onClose'> & {
  search: RefObject<HTMLInputElement | null>;
};

function Choice({ variant, onVariantChange, onChoose, onHistory, search }: ChoiceProps) {
  const [wanted, setWanted] = useState('');
  const groupId = useId();
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const direction = wanted === '' ? historyKey(event) : null;
    if (!direction) {
      stepFocus(event, 'input, [data-page]');
      return;
    }
    event.preventDefault();
    onHistory(direction);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the buttons inside
    <div className={styles.choice} onKeyDown={onKeyDown}>
      <header className={styles.header}>
        <p className={styles.kicker}>Link page</p>
        <h2>Link to a page</h2>
        <p>Choose an existing page or database for this block.</p>
      </header>
      <Input
        ref={search}
        type="search"
        placeholder="Search pages"
        aria-label="Search pages to link"
        value={wanted}
        onChange={(event) => setWanted(event.target.value)}
      />
      <fieldset className={styles.variants} aria-labelledby={groupId}>
        <span id={groupId}>Display style</span>
        {VARIANTS.map(({ variant: offered, name }) => (
          <button
            key={offered}
            type="button"
            className={cx(offered === variant && 'is-selected')}
            aria-pressed={offered === variant}
            onClick={() => onVariantChange(offered)}
          >
            {name}
          </button>
        ))}
      </fieldset>
      <Pages wanted={wanted} onChoose={onChoose} />
    </div>
  );
}

/** Pages and databases, and the rows of the home database: those are the pages that the sidebar's "+" makes. */
async function loadLinkTargets(): Promise<PageRecord[]> {
  const pages = await PageService.getAllPages({ types: ['page', 'database'], limit: 500 });
  const home = pages.find((page) => pageMetadata(page).is_talvodocs_home === true);
  if (!home) return pages;
  return pages.concat(await PageService.getAllPages({ types: ['database_row'], parentId: home.id, limit: 500 }));
}

function Pages({ wanted, onChoose }: { wanted: string; onChoose: (page: PageRecord) => void }) {
  const [pages, setPages] = useState<PageRecord[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    loadLinkTargets().then(
      (found) => isCurrent && setPages(found),
      (reason: unknown) => isCurrent && setError(errorText(reason, 'Could not load pages.')),
    );
    return () => {
      isCurrent = false;
    };
  }, []);

  if (error) {
    return (
      <p className={cx(styles.message, styles.error)} role="alert">
        {error}
      </p>
    );
  }
  if (!pages) return <p className={styles.message}>Loading pages...</p>;
  const found = findLinkablePages(pages, wanted);
  if (found.length === 0) {
    return (
      <p className={styles.message}>{wanted.trim() ? 'No pages match that search.' : 'No pages available to link.'}</p>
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
