import { useCallback, useEffect, useRef, useState } from 'react';
import { onPageSaved } from '../../data/live/savedPages';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { notify } from '../pages/workspaceNotices';

/** Many pages can enter or leave the trash at once. */
const RELOAD_DELAY_MS = 150;

/** The latest first. Pages that were deleted together share a time, and must keep their places when one is restored. */
const inOrder = (pages: readonly PageRecord[]) =>
  pages.toSorted((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at) || (a.id < b.id ? -1 : 1));

/** The pages in the trash, null until they are loaded. The list follows what happens in other windows. */
export function useTrashedPages() {
  const [pages, setPages] = useState<readonly PageRecord[] | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  const listed = useRef(pages);
  listed.current = pages;
  const lastLoad = useRef(0);

  const load = useCallback(async ({ isSilent = false } = {}) => {
    lastLoad.current += 1;
    const own = lastLoad.current;
    setHasFailed(false);
    try {
      const loaded = await PageService.getTrashedPages();
      if (own === lastLoad.current) setPages(inOrder(loaded));
    } catch (error) {
      logger.error('Error loading trashed pages:', error);
      if (!isSilent) notify('Failed to load trashed pages');
      setHasFailed(true);
    }
  }, []);

  useEffect(() => {
    void load();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reloadSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(load, RELOAD_DELAY_MS, { isSilent: true });
    };
    const stopFollowing = onPageSaved((page) => {
      if (page.in_trash || listed.current?.some(({ id }) => id === page.id)) reloadSoon();
    }, reloadSoon);
    window.addEventListener('focus', reloadSoon);
    return () => {
      clearTimeout(timer);
      stopFollowing();
      window.removeEventListener('focus', reloadSoon);
    };
  }, [load]);

  return { pages, hasFailed, load };
}
