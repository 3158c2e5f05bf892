/*
 * Draws one row of the page tree: grip, toggle, link and action buttons. What a row looks like
 * comes from the page record and from the sidebar store, and its buttons report back to the store
 * or to the page functions. A plain click on the link marks the row first and opens the page a
 * moment later, so the two steps must cope with whatever the user does in between.
 */
import { type MouseEvent, memo } from 'react';
import { isPlainClick, watchScreen } from '../../core/app/historyNavigation';
import { cx } from '../../kit/cx';
import { buildPagePath } from '../../shared/pagePaths';
import { closeSidebarOnPhone } from '../frame/frameStore';
import { expectName, handleToggleFavorite, isPageFavorite, openPage, type SectionId, usePage } from '../pages';
import { PageSymbol } from './PageSymbol';
import styles from './PageTreeNode.module.css';
import { addIcon, gripIcon, moreIcon, starIcon, toggleIcon } from './rowIcons';
import { addSubPage, markOpenPage, openRowMenu, sidebarStore, useRowState } from './sidebarStore';
import type { TreeRow } from './treeRows';

interface PageTreeNodeProps extends TreeRow {
  sectionId: SectionId;
  onToggle: (pageId: string, isExpanded: boolean) => void;
}

/**
 * Shared by all rows, so a click on one row overrides a pending click on another. Click A and then
 * B before A has opened: A's `open` finds B's event here and returns, and only B opens.
 */
let latestClick: MouseEvent | null = null;

/** Modified clicks are left to the browser, which opens a new tab or window. */
function followLink(event: MouseEvent, pageId: string): void {
  if (!isPlainClick(event)) return;
  // The browser would otherwise load the link's address itself, on top of `openPage`.
  event.preventDefault();
  // Highlight the row at once: a large page can take a while to open.
  sidebarStore.setState({ markedPage: pageId });
  closeSidebarOnPhone();
  expectName(pageId);
  latestClick = event;
  // Has to start at the click, not inside `open`, so that it covers the time spent waiting.
  const hasLeft = watchScreen();
  const open = () => {
    // A busy window draws late: wherever the user went after this click stands.
    if (latestClick !== event) return;
    // The row was already marked for a page that will now not open, so `markOpenPage` settles the
    // mark again instead.
    if (hasLeft()) markOpenPage();
    else openPage(pageId);
  };
  // The frame callback runs before the browser paints and the timeout after it is queued behind,
  // which gives the new highlight a chance to appear before the work of opening starts.
  requestAnimationFrame(() => setTimeout(open));
}

/** One page in the sidebar. */
export const PageTreeNode = memo(function PageTreeNode(row: PageTreeNodeProps) {
  // `depth` counts from 0, while `aria-level` counts from 1: a row at depth 2 is indented by 2 *
  // 12 + 4 = 28 pixels and announced as level 3. The component is memoized, so `onToggle` should
  // keep its identity between renders or every row draws again.
  const { pageId, sectionId, depth, hasChildren, isExpanded, onToggle } = row;
  const page = usePage(pageId);
  // Looked up by section and page together, so a page listed in two sections can have a different
  // state in each row.
  const { isMarked, isDragged, dropPosition, hasMenu, hasFocus } = useRowState(sectionId, pageId);
  // Tab moves from page to page, and visits only the focused row's buttons.
  const tabIndex = hasFocus ? 0 : -1;

  const title = page?.title || 'Untitled';
  const isFavorite = isPageFavorite(page);
  const favoriteLabel = isFavorite ? 'Remove from favorites' : 'Add to favorites';

  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the rows of all levels stand in one list
    <li
      className={cx(styles.row, isMarked && styles.marked, isDragged && styles.dragged, hasMenu && styles.busy)}
      style={{ paddingLeft: depth * 12 + 4 }}
      aria-level={depth + 1}
      data-row={sectionId}
      data-page-id={pageId}
      data-depth={depth}
      data-drop={dropPosition ?? undefined}
    >
      {sectionId !== 'recent' && (
        <button
          type="button"
          className={cx(styles.button, styles.grip)}
          aria-label={`Move ${title}`}
          aria-roledescription="draggable"
          data-grip
          tabIndex={tabIndex}
        >
          {gripIcon}
        </button>
      )}
      {hasChildren && (
        <button
          type="button"
          className={cx(styles.button, styles.toggle)}
          data-toggle
          aria-label={isExpanded ? 'Collapse page children' : 'Expand page children'}
          aria-expanded={isExpanded}
          tabIndex={tabIndex}
          onClick={() => onToggle(pageId, isExpanded)}
        >
          {toggleIcon}
        </button>
      )}
      <a
        href={buildPagePath(pageId)}
        className={styles.link}
        title={title}
        aria-current={isMarked ? 'page' : undefined}
        data-row-link
        draggable={false}
        onClick={(event) => followLink(event, pageId)}
      >
        <PageSymbol page={page} />
        <span className={styles.title}>{title}</span>
      </a>
      <span className={styles.actions}>
        <button
          type="button"
          className={cx(styles.button, styles.pointerOnly)}
          aria-label="Add sub-page"
          title="Add sub-page"
          tabIndex={tabIndex}
          data-once
          onClick={() => addSubPage(sectionId, pageId)}
        >
          {addIcon}
        </button>
        <button
          type="button"
          className={cx(styles.button, styles.pointerOnly, isFavorite && styles.favorite)}
          aria-label={favoriteLabel}
          title={favoriteLabel}
          data-hands-over-focus
          tabIndex={tabIndex}
          onClick={() => handleToggleFavorite(pageId)}
        >
          {starIcon}
        </button>
        <button
          type="button"
          className={cx(styles.button, styles.menu)}
          aria-label="Page actions"
          title="Page actions"
          data-hands-over-focus
          aria-haspopup="menu"
          aria-expanded={hasMenu}
          tabIndex={tabIndex}
          onClick={({ currentTarget }) => openRowMenu({ pageId, sectionId, anchor: currentTarget })}
        >
          {moreIcon}
        </button>
      </span>
    </li>
  );
});
