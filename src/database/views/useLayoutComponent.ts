import { type ComponentType, useEffect, useReducer, useState } from 'react';
import { loadWhenOnline } from '../../kit/lazyComponent';
import { logger } from '../../shared/logger';
import type { DatabaseViewProps, Layout } from './registry';

const loaded = new Map<Layout, ComponentType<DatabaseViewProps>>();

export interface LayoutComponent {
  View: ComponentType<DatabaseViewProps> | undefined;
  hasFailed: boolean;
  retry: () => void;
}

/**
 * A layout's component, once its code has loaded. Suspense is not used: React keeps a fallback on screen for 300 ms,
 * however fast the code arrives.
 */
export function useLayoutComponent(layout: Layout | undefined): LayoutComponent {
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const [failed, setFailed] = useState<Layout | null>(null);
  const hasFailed = failed === layout;
  useEffect(() => {
    if (!layout || hasFailed) return;
    loadWhenOnline(layout.load).then(
      (View) => {
        loaded.set(layout, View);
        rerender();
      },
      (error: unknown) => {
        logger.error('Error loading a database layout:', error);
        setFailed(layout);
      },
    );
  }, [layout, hasFailed]);
  return { View: layout && loaded.get(layout), hasFailed, retry: () => setFailed(null) };
}
