import { useEffect, useEffectEvent, useRef } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { saveTypedTitle } from '../../data/pages/typedTitle';
import { catchTyping, isCatchingTyping, keepCatchingTyping, leaveTyping } from '../../kit/typedAhead';

/**
 * People click a row without a name to name it, and type at once: its title takes that text when the page is there. A page
 * that turns out to have a name, or none to write, leaves the focus where it was.
 */
export function useTypingAhead(pageId: string, isUnnamed: boolean, isLoading: boolean): void {
  const { showNotification } = useNotification();
  const wasUnnamed = useRef(isUnnamed);
  const forget = useRef(() => leaveTyping(pageId));
  const saveTitle = useEffectEvent((text: string) => {
    void saveTypedTitle(pageId, text, (message) => showNotification({ message }));
  });
  useEffect(() => {
    // A new page or row opens only once it is stored, and who has made it keeps the text. By then, somebody may have asked
    // for another one, and types for that.
    if (wasUnnamed.current && !keepCatchingTyping(pageId) && !isCatchingTyping()) {
      const release = catchTyping(pageId, { onLeft: saveTitle });
      forget.current = () => void release();
    }
    return () => leaveTyping(pageId);
  }, [pageId]);
  useEffect(() => {
    if (isLoading) return;
    // The title's own timer comes first.
    const timer = setTimeout(() => forget.current());
    return () => clearTimeout(timer);
  }, [isLoading]);
}
