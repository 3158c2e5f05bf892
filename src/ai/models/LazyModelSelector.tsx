import { Suspense } from 'react';
import { lazyComponent } from '../../kit/lazyComponent';
import type { UniversalModelSelectorProps } from './UniversalModelSelector';

const Selector = lazyComponent(async () => ({
  default: (await import('./UniversalModelSelector')).UniversalModelSelector,
}));

/** The picker for other areas. Its code loads on first use, and stays out of the frame's script. */
export function LazyModelSelector(props: UniversalModelSelectorProps) {
  return (
    <Suspense>
      <Selector {...props} />
    </Suspense>
  );
}
