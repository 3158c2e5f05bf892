/*
 * Shows a status bar above a template's content with the source database's title, a badge for the
 * default template and a button back. The title comes from a query keyed by the database id, while
 * the rest follows from the props.
 */
import { useQuery } from '@tanstack/react-query';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { navigateInApp } from '../../core/links/openLink';
import { logged } from '../../data/logged';
import { PageService } from '../../data/pages/PageService';
import { Button, cx } from '../../kit';
import { buildPagePath } from '../../shared/pagePaths';
import { extractTitle } from '../../shared/titles';
import styles from './templates.module.css';

/** Says that the open page is a template, and leads back to the database whose rows it shapes. */
export function TemplateBar({ databaseId, isDefault }: { databaseId: string | null; isDefault: boolean }) {
  // With a null id the query stays disabled and the title undefined. READ_ONCE is spread first, so
  // the options written after it win.
  const { data: title } = useQuery({
    ...READ_ONCE,
    queryKey: ['template-source', databaseId],
    enabled: databaseId !== null,
    queryFn: () =>
      logged('[NotionPage] Failed to load source database:', async () =>
        extractTitle(await PageService.getPage(databaseId ?? '')),
      ),
  });
  // The generic label "Source database" stands in while no title is loaded, and for an empty one
  // too. Without an id, the button back is left out.
  return (
    <section
      className={cx('template-editing-context-bar', styles.bar)}
      role="status"
      aria-label="Database template editing mode"
    >
      <strong>Editing template</strong>
      <span>{title || 'Source database'}</span>
      {isDefault && <span className={styles.badge}>Default template</span>}
      {databaseId && (
        <Button
          variant="outline"
          size="sm"
          aria-description="Back to source database"
          onClick={() => navigateInApp(buildPagePath(databaseId))}
        >
          Back to database
        </Button>
      )}
    </section>
  );
}
