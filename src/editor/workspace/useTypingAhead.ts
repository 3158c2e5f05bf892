import { useEffect, useRef } from 'react';
import { catchTyping, isCatchingTyping, keepCatchingTyping } from '../../kit/typedAhead';

/**
 * People click a row without a name to name it, and type at once: its title takes that text when the page is there. A page
 * that turns out to have a name, or none to write, leaves the focus where it was.
 */
export function useTypingAhead(isUnnamed: boolean, isLoading: boolean): void {
  const wasUnnamed = useRef(isUnnamed);
  // A new row opens only once it is stored.
  const wasCatching = useRef(isCatchingTyping());
  const release = useRef(() => {});
  useEffect(() => {
    if (wasUnnamed.current) release.current = wasCatching.current ? keepCatchingTyping() : catchTyping();
    return () => release.current();
  }, []);
  useEffect(() => {
    if (isLoading) return;
    // The title's own timer comes first.
    const timer = setTimeout(() => release.current());
    return () => clearTimeout(timer);
  }, [isLoading]);
}
