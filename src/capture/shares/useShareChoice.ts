import { useQuery } from '@tanstack/react-query';
import { useEffect, useMemo, useRef, useState } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import type { ShareDestination, ShareMode, SharePayload } from '../../core/shares/shareTypes';
import { PageService } from '../../data/pages/PageService';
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

const loadPages = () =>
  PageService.getAllPages({
    sortBy: 'position',
    sortOrder: 'asc',
    includeArchived: false,
    types: ['page', 'database'],
    excludeTemplates: true,
  }).catch((error: unknown) => {
    logger.warn('[ProtectedRoutes] Failed to load native share destinations:', error);
    return null;
  });

/** Where and how a share is to be saved. It starts from the last attempt, else the default, else the last place used. */
export function useShareChoice(share: SharePayload, userId: string, workspacePages: readonly PageRecord[]) {
  const [recovery] = useState(() => getValidShareRecoveryChoice(share, userId));
  const [standard, setStandard] = useState(() => getDefaultShareDestination(userId));
  const [recent, setRecent] = useState(() => getRecentShareDestinations(userId));
  const [picked, setPicked] = useState(recovery?.destination ?? standard ?? recent[0] ?? ROOT_DESTINATION);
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
  const source = loaded.data ?? workspacePages;
  const pages = useMemo(
    () =>
      source.flatMap(
        (page) => ((page.type === 'page' || page.type === 'database') && normalizeShareDestination(page)) || [],
      ),
    [source],
  );
  const entries = useMemo(
    () => listDestinations(pages, [recovery?.destination, standard, ...recent], standard?.id, search),
    [pages, recovery, standard, recent, search],
  );

  const isRecovery = picked.id === recovery?.destination.id;
  const destination = isRecovery ? picked : (entries.find(({ id }) => id === picked.id) ?? ROOT_DESTINATION);
  const modes = getShareModeOptions(destination);
  const mode = (modes.find(({ id }) => id === pickedMode) ?? modes[0]).id;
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
      if (entry.id === standard?.id) return clearDefault();
      setDefaultShareDestination(userId, entry);
      setStandard(entry);
      setPicked(entry);
    },

    /** Whether the share may be saved to the destination now; a place that is gone is forgotten. */
    async confirm(): Promise<boolean> {
      setProblem(null);
      setChecking(destination.type !== 'root');
      const isValid = await isShareDestinationValid(destination).catch(() => null);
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
