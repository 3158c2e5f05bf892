import type { PageRecord } from '../../shared/records';
import type { PagePatch } from './unsavedChanges';

/** The gap in position before the first and after the last sibling. */
const REORDER_POSITION_STEP = 1000;
/** Closer neighbors have no room for a page between them. */
const SMALLEST_GAP = 0.001;

export type SidebarDropPosition = 'above' | 'below' | 'nest';
type DropAction = 'reorder' | 'nest' | 'section';

/** A drag and drop of a page in the sidebar. */
export interface PageMoveAction {
  pageId: string;
  /** The page it was dropped on; null for a section. */
  overPageId: string | null;
  action: DropAction;
  /** "favorites", "private", "ts-<teamspace id>" or "teamspaces". */
  sectionId: string | null;
  dropPosition?: SidebarDropPosition | null;
}

export interface PagePlace {
  parentId: string | null;
  teamspaceId: string | null;
  position: number;
}

/** Where a page goes, and the siblings after it that have to make room. */
export interface SortedPlace extends PagePlace {
  shifted: readonly ShiftedPage[];
}

interface ShiftedPage {
  id: string;
  position: number;
}

export const normalizeParentId = (value: string | null | undefined): string | null =>
  !value || value === 'root' ? null : value;

type Sibling = Pick<PageRecord, 'id' | 'position' | 'created_at'>;

const positionOf = ({ position }: { position: unknown }) => {
  const number = Number(position ?? 0);
  return Number.isFinite(number) ? number : 0;
};

/** Siblings by position; equal ones by age, which no edit changes. */
export function compareSiblingOrder(a: Sibling, b: Sibling): number {
  const difference = positionOf(a) - positionOf(b);
  if (difference !== 0) return difference;
  if (a.created_at !== b.created_at) {
    const age = (Date.parse(a.created_at) || 0) - (Date.parse(b.created_at) || 0);
    if (age !== 0) return age;
  }
  return a.id.localeCompare(b.id);
}

/** The list with new pages where the server will list them: the sidebar shows the first ones only. */
export function insertByPosition(pages: readonly PageRecord[], added: readonly PageRecord[]): PageRecord[] {
  const waiting = added.toSorted((a, b) => positionOf(a) - positionOf(b));
  let next = 0;
  const all = pages.flatMap((page) => {
    const from = next;
    for (let first = waiting[next]; first && positionOf(first) < positionOf(page); first = waiting[next]) next += 1;
    return from === next ? page : [...waiting.slice(from, next), page];
  });
  return [...all, ...waiting.slice(next)];
}

function getMoveSiblings(
  pages: readonly PageRecord[],
  pageId: string,
  { parentId, teamspaceId }: Omit<PagePlace, 'position'>,
): PageRecord[] {
  return pages.filter(
    (page) =>
      page.id !== pageId &&
      normalizeParentId(page.parent_id) === parentId &&
      normalizeParentId(page.teamspace_id) === teamspaceId,
  );
}

/** The position before all of the siblings, which are in order. */
const firstPosition = ([first]: readonly Sibling[]) => (first ? positionOf(first) - REORDER_POSITION_STEP : 0);

/**
 * The position next to a sibling: midway to the one beyond it, so that no other page has to move. Where pages share one
 * position or lie too close, as many of the following ones as needed are spread up to the next gap.
 */
export function computeReorderPosition(
  siblings: readonly Sibling[],
  pageId: string,
  overPageId: string,
  dropPosition: SidebarDropPosition | null = 'below',
): Pick<SortedPlace, 'position' | 'shifted'> {
  const ordered = siblings.filter(({ id }) => id !== pageId).sort(compareSiblingOrder);
  const target = ordered.findIndex(({ id }) => id === overPageId);
  if (target < 0) return { position: 0, shifted: [] };
  const index = dropPosition === 'above' ? target : target + 1;
  const before = ordered[index - 1];
  if (!before) return { position: firstPosition(ordered), shifted: [] };

  const start = positionOf(before);
  const following = ordered.slice(index);
  const gapAt = (sibling: Sibling, count: number) => (positionOf(sibling) - start) / (count + 2);
  const end = following.findIndex((sibling, count) => gapAt(sibling, count) >= SMALLEST_GAP);
  const next = following[end];
  const gap = next ? gapAt(next, end) : REORDER_POSITION_STEP;
  const shifted = next ? following.slice(0, end) : following;
  return {
    position: start + gap,
    shifted: shifted.map(({ id }, count) => ({ id, position: start + gap * (count + 2) })),
  };
}

/** Whether a page is the other one or lies somewhere below it. */
export function isDescendantOrSelf(
  byId: ReadonlyMap<string, PageRecord>,
  pageId: string | null | undefined,
  outerId: string,
): boolean {
  const seen = new Set<string>();
  for (let id = pageId; id && !seen.has(id); id = byId.get(id)?.parent_id) {
    if (id === outerId) return true;
    seen.add(id);
  }
  return false;
}

/** The ids of all pages below a page. */
export function collectDescendantIds(pages: readonly PageRecord[], rootId: string): Set<string> {
  const childrenOf = new Map<string, string[]>();
  for (const { id, parent_id } of pages) {
    if (!parent_id) continue;
    const siblings = childrenOf.get(parent_id);
    if (siblings) siblings.push(id);
    else childrenOf.set(parent_id, [id]);
  }
  const found = new Set<string>();
  const open = [...(childrenOf.get(rootId) ?? [])];
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (!id || found.has(id)) continue;
    found.add(id);
    open.push(...(childrenOf.get(id) ?? []));
  }
  return found;
}

/** Where a move puts its page; null when it moves nothing. */
export function resolvePageMove(
  pages: readonly PageRecord[],
  byId: ReadonlyMap<string, PageRecord>,
  move: PageMoveAction,
): SortedPlace | null {
  const { pageId, overPageId, action, sectionId, dropPosition } = move;
  if (!byId.has(pageId)) return null;

  if (action === 'section') {
    const teamspaceId = sectionId?.startsWith('ts-') ? sectionId.slice('ts-'.length) : null;
    if (!teamspaceId && sectionId !== 'private') return null;
    const positions = pages
      .filter((page) => page.parent_id === null && page.teamspace_id === teamspaceId)
      .map(positionOf);
    const highest = positions.reduce((most, position) => Math.max(most, position), Number.NEGATIVE_INFINITY);
    return { parentId: null, teamspaceId, position: positions.length > 0 ? highest + 1 : 0, shifted: [] };
  }

  const over = overPageId ? byId.get(overPageId) : undefined;
  if (!over) return null;
  const parentId = action === 'nest' ? over.id : normalizeParentId(over.parent_id);
  if (isDescendantOrSelf(byId, parentId, pageId)) return null;
  const place = { parentId, teamspaceId: normalizeParentId(over.teamspace_id) };
  if (action === 'nest') {
    // Before the pages that are there already, like a new one.
    const inside = getMoveSiblings(pages, pageId, place).sort(compareSiblingOrder);
    return { ...place, position: Math.min(-1, firstPosition(inside)), shifted: [] };
  }
  const siblings = getMoveSiblings(pages, pageId, place);
  return { ...place, ...computeReorderPosition(siblings, pageId, over.id, dropPosition ?? 'below') };
}

/** What changes in a page at this place. */
export const toPatch = ({ parentId, teamspaceId, position }: PagePlace): PagePatch => ({
  parent_id: parentId,
  teamspace_id: teamspaceId,
  position,
  properties: { position },
});

/** Why a page has to stay where it is; nothing when it can be moved. Below another page, a row would be deleted with that one. */
export const moveRefusal = (page: PageRecord | null | undefined): string | undefined =>
  page?.type === 'database_row' ? 'A row stays in its database' : undefined;
