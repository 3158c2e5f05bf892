import { TEXT_FIELD } from './focusHandover';
import { rememberFocus } from './rememberFocus';

const OVERLAY = '[role="menu"], [role$="dialog"]';

/**
 * For the whole window: whoever writes and opens a menu around the text with the mouse goes on writing at the same place
 * afterwards, also after a dialog that was chosen from the menu. Its button would take the next words otherwise, and open the
 * menu again at the first blank.
 */
export function keepWritingPlace(): () => void {
  let place: { text: Element; button: Element; giveFocusBack: () => boolean } | null = null;

  const onMouseDown = (event: MouseEvent) => {
    const { target } = event;
    if (!(target instanceof Element)) return;
    const button = target.closest('[aria-haspopup="menu"]');
    const text = document.activeElement;
    // The menus of a screen's content give the focus back by rules of their own.
    if (button && text?.matches(TEXT_FIELD) && !text.closest('main')?.contains(button)) {
      place = { text, button, giveFocusBack: rememberFocus() };
    } else if (place?.button !== button && !target.closest(OVERLAY)) place = null;
    // The text keeps the focus until the menu takes it.
    if (place && button) event.preventDefault();
  };
  const onKeyDown = ({ target }: KeyboardEvent) => {
    if (target instanceof Element && !target.closest(OVERLAY)) place = null;
  };
  const onFocusIn = ({ target }: FocusEvent) => {
    // A text that gets the focus back has its caret at the start.
    if (place && (target === place.button || target === place.text)) place.giveFocusBack();
  };

  document.addEventListener('mousedown', onMouseDown, true);
  document.addEventListener('keydown', onKeyDown, true);
  document.addEventListener('focusin', onFocusIn);
  return () => {
    document.removeEventListener('mousedown', onMouseDown, true);
    document.removeEventListener('keydown', onKeyDown, true);
    document.removeEventListener('focusin', onFocusIn);
  };
}
