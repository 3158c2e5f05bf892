/*
 * Builds the list of places a page can be moved to and searches it. The list is made afresh from
 * the workspace passed in, with the top level first, then the teamspaces, then the pages; the
 * search works on that list and keeps no state.
 */
import type { PageRecord, Teamspace } from '../../shared/records';
import { findByTitle } from '../../shared/titleSearch';
import { collectDescendantIds } from '../pages';

export interface MoveDestination {
  id: string;
  title: string;
  kind: 'root' | 'teamspace' | 'page' | 'database';
  /** The page itself, when it is one. */
  page?: PageRecord;
  /**
   * Null for the top level and for a teamspace; for a page or database it equals `id`.
   */
  parentId: string | null;
  teamspaceId: string | null;
  /** The page is there already. */
  isCurrent: boolean;
}

interface Workspace {
  pages: readonly PageRecord[];
  teamspaces: readonly Teamspace[];
}

/** Everywhere a page can go: the top level, a teamspace, or any page that is not its own or below it. */
export function listMoveDestinations(page: PageRecord, rootName: string, workspace: Workspace): MoveDestination[] {
  const { parent_id: parentId, teamspace_id: teamspaceId } = page;
  // A page at the top level may have no parent or the literal parent `root`; both count.
  const isTopLevel = !parentId || parentId === 'root';
  const below = collectDescendantIds(workspace.pages, page.id);
  const destinations: MoveDestination[] = [
    {
      id: 'root',
      title: rootName,
      kind: 'root',
      parentId: null,
      teamspaceId: null,
      isCurrent: isTopLevel && !teamspaceId,
    },
  ];
  for (const { id, name } of workspace.teamspaces) {
    const isCurrent = isTopLevel && teamspaceId === id;
    destinations.push({ id: `ts-${id}`, title: name, kind: 'teamspace', parentId: null, teamspaceId: id, isCurrent });
  }
  for (const destination of workspace.pages) {
    const { id, type, title, teamspace_id } = destination;
    // Going into itself or a page below it would make a loop in the tree. Database rows are not
    // offered as parents.
    if (id === page.id || type === 'database_row' || below.has(id)) continue;
    destinations.push({
      id,
      title: title || 'Untitled',
      kind: type === 'database' ? 'database' : 'page',
      page: destination,
      parentId: id,
      teamspaceId: teamspace_id,
      isCurrent: parentId === id,
    });
  }
  return destinations;
}

/** With `byKind`, "database" finds every database too. */
export function findDestinations(
  destinations: readonly MoveDestination[],
  search: string,
  byKind = false,
): readonly MoveDestination[] {
  const found = findByTitle(destinations, search, ({ title }) => title);
  const sought = search.trim().toLowerCase();
  // Part of a kind is enough: `data` adds every database. An empty search is part of every kind,
  // so it adds all destinations. The set keeps title matches first and drops repeats.
  return byKind ? [...new Set([...found, ...destinations.filter(({ kind }) => kind.includes(sought))])] : found;
}
