import { useEffect, useRef } from 'react';
import { catchTyping, keepCatchingTyping, leaveTyping } from '../../kit/typedAhead';

/**
 * People click a row without a name to name it, and type at once: its title takes that text when the page is there. A page
 * that turns out to have a name, or none to write, leaves the focus where it was.
 */
export function useTypingAhead(pageId: string, isUnnamed: boolean, isLoading: boolean): void {
  const wasUnnamed = useRef(isUnnamed);
  useEffect(() => {
    // A new page or row opens only once it is stored.
    if (wasUnnamed.current && !keepCatchingTyping(pageId)) catchTyping(pageId);
    return () => leaveTyping(pageId);
  }, [pageId]);
  useEffect(() => {
    if (isLoading) return;
    // The title's own timer comes first.
    const timer = setTimeout(() => leaveTyping(pageId));
    return () => clearTimeout(timer);
  }, [pageId, isLoading]);
}
