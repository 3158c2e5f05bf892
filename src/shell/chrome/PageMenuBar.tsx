/*
 * Combines the breadcrumbs, the save status, the favorite and share buttons and the page menu for
 * the selected page. Until that page is the one asked for, and also when it is in the trash, an
 * empty bar of the same class keeps the place.
 */
import { Share2, Star } from 'lucide-react';
import { Suspense } from 'react';
import { isPageTrashed } from '../../data/pages/pageFlags';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { lazyComponent } from '../../kit/lazyComponent';
import { handleToggleFavorite, isPageFavorite, useSelectedPage } from '../pages';
import { useEditorCommands } from '../pages/PageContext';
import { EditorBreadcrumbTrail } from './EditorBreadcrumbTrail';
import { PageMenu } from './PageMenu';
import styles from './PageMenuBar.module.css';
import { handleShare } from './sharePage';

const SaveStatus = lazyComponent(async () => ({ default: (await import('../../editor')).SaveStatus }));

/** The bar above the open page: breadcrumbs and the page menu. */
export function PageMenuBar({ pageId }: { pageId: string }) {
  // The selected page can be missing or differ from `pageId`. The comparison of ids below covers
  // both, so no button can act on a page other than the one asked for.
  const page = useSelectedPage();
  const { saveQueue } = useEditorCommands();
  // Rendered even before the page has loaded, so that the content below does not shift.
  if (page?.id !== pageId || isPageTrashed(page)) return <div className={styles.bar} />;
  const isFavorite = isPageFavorite(page);
  const label = isFavorite ? 'Remove from favorites' : 'Add to favorites';
  // The save status appears only when the editor provides a queue. Its key is the page id, so it
  // starts anew for another page, and while its code loads the boundary shows nothing in its
  // place.
  return (
    <div className={cx('page-menu-bar', styles.bar)}>
      <EditorBreadcrumbTrail />
      <Suspense>{saveQueue && <SaveStatus key={pageId} queue={saveQueue} />}</Suspense>
      <Button
        variant="ghost"
        size="icon"
        className={cx(styles.button, isFavorite && styles.favorite)}
        aria-label={label}
        title={label}
        onClick={() => handleToggleFavorite(page.id)}
      >
        <Star aria-hidden />
      </Button>
      <Button
        variant="ghost"
        size="icon"
        className={styles.button}
        aria-label="Share"
        title="Share"
        onClick={() => handleShare(page)}
      >
        <Share2 aria-hidden />
      </Button>
      <PageMenu page={page} />
    </div>
  );
}
