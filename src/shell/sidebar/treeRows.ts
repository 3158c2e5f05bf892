import type { PageTree, SectionId } from '../pages';

/** One row of a section: a page at its depth. */
export interface TreeRow {
  pageId: string;
  depth: number;
  hasChildren: boolean;
  isExpanded: boolean;
}

/** The same page may have a row in several sections. */
export const rowIdOf = (sectionId: SectionId, pageId: string): string => `${sectionId}-${pageId}`;

/** The rows that a section shows, from top to bottom. */
export function listTreeRows(tree: PageTree, sectionId: SectionId, expanded: ReadonlySet<string>): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (pageIds: readonly string[], depth: number) => {
    for (const pageId of pageIds) {
      const children = tree.childrenOf.get(pageId);
      const isExpanded = children !== undefined && expanded.has(rowIdOf(sectionId, pageId));
      rows.push({ pageId, depth, hasChildren: children !== undefined, isExpanded });
      if (isExpanded) add(children, depth + 1);
    }
  };
  add(tree.roots, 0);
  return rows;
}

/** Collapsing a page also collapses everything below it. */
export function withoutBranch(
  expanded: ReadonlySet<string>,
  tree: PageTree,
  sectionId: SectionId,
  pageId: string,
): ReadonlySet<string> {
  const left = new Set(expanded);
  const hide = (id: string) => {
    if (left.delete(rowIdOf(sectionId, id))) for (const child of tree.childrenOf.get(id) ?? []) hide(child);
  };
  hide(pageId);
  return left;
}
