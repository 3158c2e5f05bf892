import { useDeferredValue } from 'react';

/** True in a component's first render. What is out of sight can wait for the second, which runs in the background. */
export const useIsFirstPaint = (): boolean => useDeferredValue(false, true);
