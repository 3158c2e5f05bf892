import { useDeferredValue } from 'react';
import { useIsPrinting } from '../../../kit/useIsPrinting';

/** True in a component's first render. What is out of sight can wait for the second, which runs in the background. */
export function useIsFirstPaint(): boolean {
  const isFirst = useDeferredValue(false, true);
  return !useIsPrinting() && isFirst;
}

/** The top bar, the title and the toolbar take about this many pixels above a layout that opens. */
const HEIGHT_ABOVE = 260;

/** How many items of a list are rendered for its first paint. */
export const firstPaintCount = (itemHeight: number): number =>
  Math.max(1, Math.ceil((window.innerHeight - HEIGHT_ABOVE) / itemHeight));
