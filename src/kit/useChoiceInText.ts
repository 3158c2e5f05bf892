import { useEffect } from 'react';

/**
 * Tells screen readers which row of a menu is chosen while the focus stays in the text. The text is drawn without
 * knowing of the menu, and keeps what is set on its element here.
 */
export function useChoiceInText(listId: string, choiceId: string | undefined): void {
  useEffect(() => {
    const text = document.activeElement;
    if (!text || !choiceId) return;
    text.setAttribute('aria-controls', listId);
    text.setAttribute('aria-activedescendant', choiceId);
    return () => {
      text.removeAttribute('aria-controls');
      text.removeAttribute('aria-activedescendant');
    };
  }, [listId, choiceId]);
}
