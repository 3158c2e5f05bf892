import { type ComponentType, useEffect, useReducer } from 'react';
import { flushSync } from 'react-dom';
import { loadWhenOnline, reportLoadDelay } from '../../kit/lazyComponent';
import { ReloadOffer } from '../../kit/ReloadOffer';
import { logger } from '../../shared/logger';
import type { ViewType } from '../engine/layouts/layouts';
import { useDatabaseSession } from '../session/session';
import type { EditStore } from '../session/stores/editStore';
import { type DatabaseViewProps, LAYOUT_COMPONENTS } from './registry';

type Load = (typeof LAYOUT_COMPONENTS)[ViewType];

const loaded = new Map<Load, ComponentType<DatabaseViewProps>>();

/** The field in which a new row is named meanwhile must not go away under the keys. */
const untilTyped = (edit: EditStore) =>
  new Promise<void>((resolve) => {
    if (!edit.getState().draft) return resolve();
    const stop = edit.subscribe(({ draft }) => {
      if (draft) return;
      stop();
      resolve();
    });
  });

/**
 * A layout's component, once its code has loaded. Suspense is not used: React keeps a fallback on screen for 300 ms,
 * however fast the code arrives.
 */
export function useLayoutComponent(type: ViewType | undefined): ComponentType<DatabaseViewProps> | undefined {
  const { edit } = useDatabaseSession();
  // A newer version may have stored a layout that this one lacks.
  const load: Load | undefined = type && LAYOUT_COMPONENTS[type];
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!load || loaded.has(load)) return;
    loadWhenOnline(load, reportLoadDelay)
      .catch((error: unknown) => {
        logger.error('Error loading a database layout:', error);
        return ReloadOffer;
      })
      .then(async (View) => {
        await untilTyped(edit);
        loaded.set(load, View);
        // The next key already belongs into the layout's own cell.
        if (edit.getState().cell) flushSync(rerender);
        else rerender();
      });
  }, [load, edit]);
  return load && loaded.get(load);
}
