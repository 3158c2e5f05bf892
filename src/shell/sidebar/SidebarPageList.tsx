/*
 * Turns one section's page tree into a flat list of rows and draws it lazily. The store holds
 * which rows are expanded and whether the section is shown in full; toggles and the button at the
 * end change the store, and the rows are listed anew from it. A section without pages shows its
 * loading, failed or empty state instead.
 */
import { useCallback, useMemo } from 'react';
import { Button } from '../../kit/Button';
import { LazyRows } from '../../kit/LazyRows';
import { StateLine } from '../../kit/States';
import { createSidebarPage, refreshWorkspace, type SectionId, usePagesStatus, usePageTree } from '../pages';
import { PageTreeNode } from './PageTreeNode';
import styles from './SidebarPageList.module.css';
import { collapseRow, expandRow, toggleFullSection, useSidebar } from './sidebarStore';
import { listTreeRows, rowIdOf } from './treeRows';

function EmptyRows({ onCreate }: { onCreate: () => void }) {
  // Loading is checked before the error, and the offer to create a page comes last, so nobody is
  // told there are no pages while they are still on their way.
  const { isLoading, error } = usePagesStatus();
  if (isLoading) {
    return (
      <StateLine state="loading" className={styles.note}>
        Loading your pages...
      </StateLine>
    );
  }
  if (error) {
    return (
      <StateLine state="failed" className={styles.note} retryText="Retry loading pages" onRetry={refreshWorkspace}>
        {error}
      </StateLine>
    );
  }
  return (
    <div className={styles.note} data-empty>
      <p>No pages yet.</p>
      <Button variant="ghost" size="sm" className={styles.action} data-once onClick={onCreate}>
        Create first page
      </Button>
    </div>
  );
}

interface SidebarPageListProps {
  sectionId: SectionId;
  /** Where "Create first page" puts it. */
  teamspaceId?: string | null;
}

/** The pages of one section as a tree. */
export function SidebarPageList({ sectionId, teamspaceId = null }: SidebarPageListProps) {
  const showsAll = useSidebar(({ fullSections }) => fullSections.has(sectionId));
  const tree = usePageTree(sectionId, showsAll);
  const expanded = useSidebar(({ expandedRows }) => expandedRows);
  const rows = useMemo(() => listTreeRows(tree, sectionId, expanded), [tree, sectionId, expanded]);
  // The dragged row goes before the focused one. `LazyRows` is told that this row is needed, and a
  // row of another section gives null here.
  const neededPage = useSidebar(({ focused, dragged }) => {
    const row = dragged ?? focused;
    return row?.sectionId === sectionId ? row.pageId : null;
  });

  // Kept stable for the memoized rows; it changes only with the section or the tree. `isExpanded`
  // is the state before the click, so true means collapse.
  const toggle = useCallback(
    (pageId: string, isExpanded: boolean) => {
      if (isExpanded) collapseRow(sectionId, pageId, tree);
      else expandRow(sectionId, pageId);
    },
    [sectionId, tree],
  );

  // Pages held back under the home page count only while that row is expanded. With 5 more in the
  // section and 3 more under home, the button says "Show 8 more..." when home is open and "Show 5
  // more..." when it is collapsed.
  const moreInHome = tree.home && expanded.has(rowIdOf(sectionId, tree.home.id)) ? tree.home.more : 0;
  const more = tree.more + moreInHome;
  if (tree.total === 0) return <EmptyRows onCreate={() => createSidebarPage({ teamspaceId })} />;
  return (
    <>
      <LazyRows rows={rows} needed={(row) => row.pageId === neededPage}>
        {(row) => <PageTreeNode key={row.pageId} {...row} sectionId={sectionId} onToggle={toggle} />}
      </LazyRows>
      {more > 0 && (
        <button type="button" className={styles.more} onClick={() => toggleFullSection(sectionId)}>
          {showsAll ? 'Show less' : `Show ${more} more...`}
        </button>
      )}
    </>
  );
}
