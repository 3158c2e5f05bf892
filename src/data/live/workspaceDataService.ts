/*
 * Loads the pages and teamspaces that the shell lists and shares one result among callers.
 * fetchWorkspaceData turns its options into a key and answers from the completed result or the
 * running request under that key; otherwise it starts loadWorkspace, whose result passes through
 * finish. There it is decided whether the result may be stored, and unchanged records keep their
 * earlier objects. `completed` and `inFlight` each hold a single key, so a request with other
 * options displaces what was there.
 */
import { registerAccountCache } from '../../core/accountCaches';
import { keepUnchanged } from '../../shared/keepUnchanged';
import { logger } from '../../shared/logger';
import type { PageRecord, Teamspace } from '../../shared/records';
import { getAllPages } from '../pages/pageList';
import type { PageListOptions } from '../pages/pageListRules';
import { getTeamspaces } from '../pages/teamspaces';

export interface WorkspaceLoadError {
  /**
   * Four of the five requests report as 'pages', so a result can hold several errors of that
   * source; the log message tells them apart.
   */
  source: 'pages' | 'teamspaces';
  error: unknown;
}

export interface WorkspaceData {
  /** Pages and databases, then favorite and recently opened rows and those of the home database, without their text. */
  pages: PageRecord[];
  teamspaces: Teamspace[];
  errors: WorkspaceLoadError[];
}

export interface WorkspaceOptions {
  force?: boolean;
  includeTeamspaces?: boolean;
  pageOptions?: PageListOptions;
}

export const WORKSPACE_PAGE_QUERY_DEFAULTS = {
  sortBy: 'position',
  sortOrder: 'asc',
  includeArchived: false,
  types: ['page', 'database'],
  excludeTemplates: true,
  fetchAll: true,
} satisfies PageListOptions;

/**
 * These lists take nothing from the caller's page options, and `force` is set whether or not the
 * caller forces.
 */
const LISTED_ROWS: PageListOptions = {
  force: true,
  types: ['database_row'],
  includeDatabaseRowsInGlobalList: true,
  fetchAll: true,
  excludeTemplates: true,
  sortBy: 'position',
  sortOrder: 'asc',
};

/**
 * Options replace defaults whole: `{ types: ['page'] }` leaves databases out instead of adding to
 * the default types.
 */
export const withWorkspacePageDefaults = (pageOptions: PageListOptions = {}): PageListOptions => ({
  ...WORKSPACE_PAGE_QUERY_DEFAULTS,
  ...pageOptions,
});

export const buildWorkspaceCacheKey = (pageOptions: PageListOptions, includeTeamspaces: boolean): string =>
  JSON.stringify({ pageOptions, includeTeamspaces });

interface Flight {
  key: string;
  request: Promise<WorkspaceData>;
}

/** One result and one request for the whole app: the newest request is the one that counts. */
let completed: { key: string; data: WorkspaceData } | null = null;
let inFlight: Flight | null = null;

// Clearing `inFlight` also cuts off a request that is still running: in finish it no longer finds
// its own slot and stores nothing.
registerAccountCache(() => {
  completed = null;
  inFlight = null;
});

async function loadWorkspace(
  pageOptions: PageListOptions,
  includeTeamspaces: boolean,
  force: boolean,
): Promise<WorkspaceData> {
  const errors: WorkspaceLoadError[] = [];
  // Turns a rejection into null and an entry in `errors`, so that one failed list does not make
  // Promise.all reject and lose the others.
  const load = async <Item>(source: WorkspaceLoadError['source'], what: string, work: Promise<Item[]>) => {
    try {
      return await work;
    } catch (error) {
      logger.error(`[workspaceDataService] Error fetching ${what}:`, error);
      errors.push({ source, error });
      return null;
    }
  };
  const [pages, favorites, opened, home, teamspaces] = await Promise.all([
    load('pages', 'pages', getAllPages({ ...pageOptions, force })),
    load('pages', 'favorite rows', getAllPages({ ...LISTED_ROWS, favoritesOnly: true })),
    load('pages', 'recent rows', getAllPages({ ...LISTED_ROWS, openedOnly: true })),
    load('pages', 'home pages', getAllPages({ ...LISTED_ROWS, homeOnly: true })),
    includeTeamspaces ? load('teamspaces', 'teamspaces', getTeamspaces()) : [],
  ]);
  const listed = [pages, favorites, opened, home].flatMap((list) => list ?? []);
  // A Map keeps the first place of an id but its last value: lists [a, b] and [b2, c], where b2
  // has the id of b, give a, b2, c.
  const joined = new Map(listed.map((page) => [page.id, page]));
  return { pages: [...joined.values()], teamspaces: teamspaces ?? [], errors };
}

/** Everything that the shell lists. It does not fail: what could not be loaded is named in `errors`. */
export async function fetchWorkspaceData({
  force = false,
  includeTeamspaces = true,
  pageOptions = {},
}: WorkspaceOptions = {}): Promise<WorkspaceData> {
  // Defaults go in before the key is made, so that `{}` and `{ fetchAll: true }` share one result.
  const options = withWorkspacePageDefaults(pageOptions);
  const key = buildWorkspaceCacheKey(options, includeTeamspaces);
  if (!force && completed?.key === key) return completed.data;
  if (!force && inFlight?.key === key) return inFlight.request;

  // `slot` is read in the callback only after the request settles, when it has long been assigned.
  // No await comes before `inFlight` is set, so a second call in the same tick finds it.
  const slot: Flight = {
    key,
    request: loadWorkspace(options, includeTeamspaces, force).then((data) => finish(slot, data)),
  };
  inFlight = slot;
  return slot.request;
}

function finish(slot: Flight, loaded: WorkspaceData): WorkspaceData | Promise<WorkspaceData> {
  const { key } = slot;
  const known = completed?.key === key ? completed.data : null;
  // Another request has taken the slot, or the caches were cleared. Under the same key the caller
  // waits for the newer request; otherwise it gets the stored result for its key, or else what it
  // loaded itself.
  if (inFlight !== slot) return inFlight?.key === key ? inFlight.request : (known ?? loaded);
  inFlight = null;
  const data = known ? withEarlierObjects(known, loaded) : loaded;
  // A failure is for this caller alone; the next one asks again.
  if (data.errors.length === 0) completed = { key, data };
  return data;
}

function withEarlierObjects(known: WorkspaceData, { pages, teamspaces, errors }: WorkspaceData): WorkspaceData {
  // An empty list alone does not tell a failure from a workspace without teamspaces, so the errors
  // decide.
  const lostTeamspaces = errors.some(({ source }) => source === 'teamspaces');
  return {
    pages: keepUnchanged(known.pages, pages),
    teamspaces: lostTeamspaces ? known.teamspaces : keepUnchanged(known.teamspaces, teamspaces),
    errors,
  };
}
