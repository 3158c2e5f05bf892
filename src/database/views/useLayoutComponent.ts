import { type ComponentType, useEffect, useReducer } from 'react';
import { loadWhenOnline } from '../../kit/lazyComponent';
import { ReloadOffer } from '../../kit/ReloadOffer';
import { logger } from '../../shared/logger';
import type { DatabaseViewProps, Layout } from './registry';

const loaded = new Map<Layout, ComponentType<DatabaseViewProps>>();

/**
 * A layout's component, once its code has loaded. Suspense is not used: React keeps a fallback on screen for 300 ms,
 * however fast the code arrives.
 */
export function useLayoutComponent(layout: Layout | undefined): ComponentType<DatabaseViewProps> | undefined {
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!layout || loaded.has(layout)) return;
    loadWhenOnline(layout.load)
      .catch((error: unknown) => {
        logger.error('Error loading a database layout:', error);
        return ReloadOffer;
      })
      .then((View) => {
        loaded.set(layout, View);
        rerender();
      });
  }, [layout]);
  return layout && loaded.get(layout);
}
