/*
 * Draws links as cards, or as a simple button for the simple variant. OutsideLink and the card
 * form of LinkedPage both end in LinkCard. LinkedPage joins the loaded preview with the page's
 * place in the trash. Its simple variant is drawn whatever the state, from the saved properties
 * until a preview exists, while the card form tests for failure first, then for loading, and then
 * shows the preview.
 */
import { ArrowUpRight, Database, ExternalLink, FileText, Link, type LucideIcon, Rows3 } from 'lucide-react';
import type { ReactNode } from 'react';
import { PageIcon } from '../../comments/PageIcon';
import { navigateInApp, openExternalUrl } from '../../core/links/openLink';
import { useTrashPlace } from '../../data/pages/trashState';
import { cx } from '../../kit/cx';
import { buildPagePath } from '../../shared/pagePaths';
import type { JsonRecord } from '../../shared/records';
import { extractTitleFromProperty, UNTITLED } from '../../shared/titles';
import styles from './PageLinkCards.module.css';
import { characterIcon, getPageLinkIcon, type PageLinkPreview, PREVIEW_LENGTH } from './pageLinks';
import { usePageLinkPreview } from './usePageLinkPreview';

interface LinkCardProps {
  kind?: 'link-preview-external' | 'loading' | 'error' | 'empty';
  isActive: boolean;
  icon: ReactNode;
  title: string;
  details: string;
  snippet?: string;
  /** Without it the card is no button. */
  onClick?: () => void;
  /**
   * Has an effect only together with onClick, since a plain card has no button to disable.
   */
  disabled?: boolean;
  hasArrow?: boolean;
}

/**
 * The rest in button is onClick and disabled, which go onto the button element as they are.
 */
export function LinkCard({ kind, isActive, icon, title, details, snippet, hasArrow, ...button }: LinkCardProps) {
  const className = cx('link-preview-block', kind, isActive && 'active', styles.card);
  const content = (
    <>
      <span className={styles.icon} aria-hidden>
        {icon}
      </span>
      <span className={styles.text}>
        <span className={styles.title}>{title}</span>
        <span className={styles.details}>{details}</span>
        {snippet && <span className={styles.snippet}>{snippet}</span>}
      </span>
      {hasArrow && <ArrowUpRight aria-hidden className={styles.arrow} />}
    </>
  );
  if (!button.onClick) return <div className={className}>{content}</div>;
  return (
    <button type="button" className={className} {...button}>
      {content}
    </button>
  );
}

interface OutsideLinkProps {
  url: string;
  title: unknown;
  isActive: boolean;
}

export function OutsideLink({ url, title, isActive }: OutsideLinkProps) {
  // A title that reads as UNTITLED counts as none. The address then stands in for it and appears
  // twice, as title and as details.
  const savedTitle = extractTitleFromProperty(title);
  return (
    <LinkCard
      kind="link-preview-external"
      isActive={isActive}
      icon={<ExternalLink />}
      title={savedTitle === UNTITLED ? url : savedTitle}
      details={url}
      hasArrow
      onClick={() => void openExternalUrl(url)}
    />
  );
}

interface LinkedPageProps {
  pageId: string;
  /** The block's properties: what was known of the page when it was chosen. */
  saved: JsonRecord;
  /** The page as the picker showed it a moment ago. */
  chosen: PageLinkPreview | null;
  isActive: boolean;
  onNavigate?: (pageId: string) => void;
}

const GONE = 'Page may have been deleted or moved';

export function LinkedPage({ pageId, saved, chosen, isActive, onNavigate }: LinkedPageProps) {
  const { preview, error } = usePageLinkPreview(pageId, chosen);
  const place = useTrashPlace(pageId);
  // Without a handler from the parent, the link navigates inside the app by itself.
  const open = () => (onNavigate ? onNavigate(pageId) : navigateInApp(buildPagePath(pageId)));

  if (saved.display_variant === 'simple') {
    // Once there is a preview, its icon counts even when it is null, so an icon that was removed
    // from the page does not return from the saved properties. Before that, the saved properties
    // are read as those of a page without an icon of its own.
    const icon = preview ? preview.icon : getPageLinkIcon({ icon: null, properties: saved });
    return (
      <button
        type="button"
        className={cx('link-preview-simple-link', isActive && 'active', styles.simple)}
        title={error || place ? GONE : undefined}
        onClick={open}
      >
        <PageIcon size="list" icon={characterIcon(icon)} fallback={<Link />} />
        <span>{preview?.title ?? extractTitleFromProperty(saved.title)}</span>
      </button>
    );
  }
  // A page with another place in the trash goes on and still shows its preview. A deleted one may
  // have loaded without an error, so it needs a failure text from here.
  if (error || place === 'deleted') {
    const failure = error ?? 'Could not load page preview';
    return <LinkCard kind="error" isActive={isActive} icon={<Link />} title={failure} details={GONE} />;
  }
  // Comes after the failure test because a failed load has no preview either, and would otherwise
  // stay at "Loading..." for good.
  if (!preview) return <LinkCard kind="loading" isActive={isActive} icon={null} title="Loading..." details="" />;
  return <PagePreview preview={preview} isInTrash={place !== null} isActive={isActive} onOpen={open} />;
}

const TYPES: Readonly<Record<string, { name: string; Icon: LucideIcon }>> = {
  database: { name: 'Database', Icon: Database },
  database_row: { name: 'Database Row', Icon: Rows3 },
};
const PAGE = { name: 'Page', Icon: FileText };

/** "January 5, 2026". The databases' dates come in many more forms, and their code is large. */
const longDate = (time: string) => new Date(time).toLocaleDateString('en-US', { dateStyle: 'long' });

interface PagePreviewProps {
  preview: PageLinkPreview;
  isInTrash: boolean;
  isActive: boolean;
  onOpen: () => void;
}

function PagePreview({ preview, isInTrash, isActive, onOpen }: PagePreviewProps) {
  // The default covers a preview without text, which then shows no snippet. A text of
  // PREVIEW_LENGTH characters is taken as cut and gets dots: 100 characters do, 99 do not.
  const { icon, title, type, updatedAt, contentPreview = '' } = preview;
  // A type that is not listed in TYPES is shown as a plain page.
  const { name, Icon } = TYPES[type] ?? PAGE;
  // The trash goes before the date, so a trashed database reads "Database · In the trash". With
  // neither, the state is empty and the name stands alone.
  const state = isInTrash ? 'In the trash' : updatedAt && `Updated ${longDate(updatedAt)}`;
  return (
    <LinkCard
      isActive={isActive}
      icon={<PageIcon size="list" icon={icon} fallback={<Icon />} />}
      title={title}
      details={state ? `${name} · ${state}` : name}
      snippet={contentPreview.length === PREVIEW_LENGTH ? `${contentPreview}...` : contentPreview}
      hasArrow
      onClick={onOpen}
    />
  );
}
