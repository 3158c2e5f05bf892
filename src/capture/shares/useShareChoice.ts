/*
 * Holds the choice of where and in which mode a share is saved. The state keeps only what the user
 * picked; the destination and mode handed out are worked out anew at each render from that pick
 * and the list of places. The list comes from the workspace pages until the picker is open and its
 * query has answered. Callers await confirm before they save: it checks the destination, then
 * either remembers it or forgets it and reopens the picker.
 */
import { useQuery } from '@tanstack/react-query';
import { useEffect, useMemo, useRef, useState } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import type { ShareDestination, ShareMode, SharePayload } from '../../core/shares/shareTypes';
import { PageService } from '../../data/pages/PageService';
import { getMergedPageMetadata } from '../../data/pages/pageFlags';
import type { PageListOptions } from '../../data/pages/pageListRules';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { isShareDestinationValid } from './saveShare';
import {
  addRecentShareDestination,
  clearDefaultShareDestination,
  getDefaultShareDestination,
  getRecentShareDestinations,
  getShareModeOptions,
  getValidShareRecoveryChoice,
  listDestinations,
  normalizeShareDestination,
  ROOT_DESTINATION,
  removeRecentShareDestination,
  setDefaultShareDestination,
} from './shareDestinations';

const findHome = (pages: readonly PageRecord[]) =>
  pages.find((page) => getMergedPageMetadata(page).is_talvodocs_home === true);

async function loadPages(): Promise<PageRecord[] | null> {
  const options: PageListOptions = {
    sortBy: 'position',
    sortOrder: 'asc',
    includeArchived: false,
    excludeTemplates: true,
  };
  // The two reads run in turn, because the second needs the id of the home database found by the
  // first. A failure of either gives null instead of an error, so the query itself succeeds and
  // the hook goes on with the workspace pages.
  try {
    const pages = await PageService.getAllPages({ ...options, types: ['page', 'database'] });
    const parentId = findHome(pages)?.id;
    if (!parentId) return pages;
    return [
      ...pages,
      ...(await PageService.getAllPages({ ...options, types: ['database_row'], parentId, fetchAll: true })),
    ];
  } catch (error) {
    logger.warn('[ProtectedRoutes] Failed to load native share destinations:', error);
    return null;
  }
}

/** Pages, databases, and the rows of the home database: those are the pages that the sidebar's "+" makes. */
function listPlaces(pages: readonly PageRecord[]): ShareDestination[] {
  const homeId = findHome(pages)?.id;
  const isPlace = ({ type, parent_id }: PageRecord) =>
    type === 'page' || type === 'database' || (type === 'database_row' && parent_id === homeId);
  // A page that is no place, or that normalizing turns down, becomes an empty list and so drops
  // out.
  return pages.flatMap((page) => (isPlace(page) && normalizeShareDestination(page)) || []);
}

/** Where and how a share is to be saved. It starts from the last attempt, else the default, else the last place used. */
export function useShareChoice(share: SharePayload, userId: string, workspacePages: readonly PageRecord[]) {
  // These initial values are read once, on mount. Another share or user id passed later does not
  // reload them, so the component has to be mounted anew for that.
  const [recovery] = useState(() => getValidShareRecoveryChoice(share, userId));
  const [standard, setStandard] = useState(() => getDefaultShareDestination(userId));
  const [recent, setRecent] = useState(() => getRecentShareDestinations(userId));
  const [picked, setPicked] = useState(recovery?.destination ?? standard ?? recent[0] ?? ROOT_DESTINATION);
  // Starts open when an earlier attempt is being resumed or when there is nothing better than the
  // root to offer. With a known destination it starts closed, and the query for pages waits until
  // it is opened.
  const [isPickerOpen, setPickerOpen] = useState(recovery !== null || picked.type === 'root');
  const [pickedMode, setMode] = useState<ShareMode>(recovery?.mode ?? 'new_page');
  const [search, setSearch] = useState('');
  const [isChecking, setChecking] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isMounted = useRef(true);
  useEffect(
    () => () => {
      isMounted.current = false;
    },
    [],
  );

  const loaded = useQuery({
    queryKey: ['share-destinations', userId],
    queryFn: loadPages,
    enabled: isPickerOpen,
    ...READ_ONCE,
  });
  // Covers both the time before the query answers (undefined) and a failed load (null).
  const source = loaded.data ?? workspacePages;
  const pages = useMemo(() => listPlaces(source), [source]);
  const entries = useMemo(
    () => listDestinations(pages, [recovery?.destination, standard, ...recent], standard?.id, search),
    [pages, recovery, standard, recent, search],
  );

  const isRecovery = picked.id === recovery?.destination.id;
  // The destination of a resumed attempt is kept even if the list lacks it, and isUnavailable then
  // reports that. Any other pick counts only while the entries hold it; otherwise the root stands
  // in.
  const destination = isRecovery ? picked : (entries.find(({ id }) => id === picked.id) ?? ROOT_DESTINATION);
  const modes = getShareModeOptions(destination);
  // The picked mode stays in the state when the destination does not offer it, and applies again
  // once a destination does. Until then the first mode offered is used, so each destination must
  // offer at least one.
  const mode = (modes.find(({ id }) => id === pickedMode) ?? modes[0]).id;
  // The type has to match as well: a page saved as a plain page that is now listed as a database
  // counts as unavailable.
  const isUnavailable =
    isRecovery && picked.type !== 'root' && !pages.some(({ id, type }) => id === picked.id && type === picked.type);

  const clearDefault = () => {
    clearDefaultShareDestination(userId);
    setStandard(null);
  };

  return {
    destination,
    entries,
    modes,
    mode,
    search,
    defaultId: standard?.id,
    isPickerOpen,
    isLoading: loaded.isFetching,
    isChecking,
    isUnavailable,
    problem,
    setMode,
    setSearch,
    pick: setPicked,
    openPicker: () => setPickerOpen(true),

    toggleDefault(entry: ShareDestination) {
      // Toggling the present default clears it but leaves the pick alone, while a new default also
      // becomes the pick.
      if (entry.id === standard?.id) return clearDefault();
      setDefaultShareDestination(userId, entry);
      setStandard(entry);
      setPicked(entry);
    },

    /** Whether the share may be saved to the destination now; a place that is gone is forgotten. */
    async confirm(): Promise<boolean> {
      setProblem(null);
      setChecking(destination.type !== 'root');
      // Three outcomes: true, false for a place that is gone, and null when the check itself
      // failed. Null only shows a problem and keeps the destination, so that a lost connection
      // does not erase a default or a recent place.
      const isValid = await isShareDestinationValid(destination).catch(() => null);
      // After an unmount the answer is false even for a valid place, so a caller that heeds it
      // does not go on saving.
      if (!isMounted.current) return false;
      setChecking(false);
      if (isValid) addRecentShareDestination(userId, destination);
      else if (isValid === null) setProblem('Could not check this save location. Check your connection and try again.');
      else {
        if (destination.id === standard?.id) clearDefault();
        setRecent(removeRecentShareDestination(userId, destination.id));
        setPicked(ROOT_DESTINATION);
        setPickerOpen(true);
        setProblem(
          'That save location is no longer available for this account. Choose another location; your share is still ready.',
        );
      }
      return isValid === true;
    },
  };
}

export type ShareChoice = ReturnType<typeof useShareChoice>;
