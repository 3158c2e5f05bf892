import { useEffect, useEffectEvent, useRef } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { catchTitle } from '../../data/pages/typedTitle';
import { isCatchingTyping, keepCatchingTyping, leaveTyping } from '../../kit/hand/typedAhead';

/** A page that turns out to have a name, or none to write, leaves the focus where it was. */
export function useTypingAhead(pageId: string, isUnnamed: boolean, isLoading: boolean): void {
  const { showNotification } = useNotification();
  const wasUnnamed = useRef(isUnnamed);
  const beginCatching = useEffectEvent(() => catchTitle(pageId, (message) => showNotification({ message })));
  useEffect(() => {
    // A new page or row opens only once it is stored, and who has made it keeps the text. By then, somebody may have asked
    // for another one, and types for that.
    if (wasUnnamed.current && !keepCatchingTyping(pageId) && !isCatchingTyping()) beginCatching();
    return () => leaveTyping(pageId);
  }, [pageId]);
  useEffect(() => {
    if (isLoading) return;
    // The title's own timer comes first.
    const timer = setTimeout(() => leaveTyping(pageId));
    return () => clearTimeout(timer);
  }, [pageId, isLoading]);
}
