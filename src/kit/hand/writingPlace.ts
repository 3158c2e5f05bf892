import { TEXT_FIELD } from './keyOwner';
import { rememberFocus } from './rememberFocus';

const OVERLAY = '[role="menu"], [role$="dialog"]';
const SAVED_AS_TYPED = '[data-saved-as-typed]';
/** Of a screen's content, only these buttons belong to its text. Others give the focus back by rules of their own. */
const BESIDE_TEXT = '[data-beside-text] [aria-haspopup]';

const isInOverlay = (target: EventTarget | null) => target instanceof Element && !!target.closest(OVERLAY);

/**
 * For the whole window: whoever writes and presses a button around the text with the mouse goes on writing at the same place,
 * also after the menu or dialog that it opens. The button would take the next words otherwise, and open the menu again at the
 * first blank.
 */
export function keepWritingPlace(): () => void {
  let place: { text: Element; button: Element; giveFocusBack: () => boolean } | null = null;

  const forget = ({ target }: Event) => {
    // A press beside an open menu or dialog only closes it.
    const isOpen =
      place?.button.matches('[aria-haspopup][aria-expanded="true"]') || isInOverlay(document.activeElement);
    // For a moment after that, nothing has the focus.
    if (!isOpen && !isInOverlay(target) && target !== document.body) place = null;
  };
  const onPointerDown = (event: PointerEvent) => {
    const button = event.target instanceof Element ? event.target.closest('button') : null;
    const text = document.activeElement;
    const screen = text?.closest('main');
    if (button && text?.matches(TEXT_FIELD) && screen && (!screen.contains(button) || button.matches(BESIDE_TEXT))) {
      place = { text, button, giveFocusBack: rememberFocus() };
    } else if (button !== place?.button) forget(event);
  };
  const onMouseDown = (event: MouseEvent) => {
    // A text that needs no leaving to be saved keeps the focus.
    if (event.target instanceof Node && place?.button.contains(event.target) && place.text.matches(SAVED_AS_TYPED)) {
      event.preventDefault();
    }
  };
  const onFocusIn = ({ target }: FocusEvent) => {
    // What the text saves when it is left is saved by now. One that gets the focus back has its caret at the start.
    if (place && (target === place.button || target === place.text)) place.giveFocusBack();
  };
  const onClick = () =>
    requestAnimationFrame(() => {
      // A press on free room beside a menu has closed it.
      if (document.activeElement === document.body) place?.giveFocusBack();
    });

  document.addEventListener('pointerdown', onPointerDown, true);
  document.addEventListener('mousedown', onMouseDown, true);
  document.addEventListener('click', onClick, true);
  document.addEventListener('keydown', forget, true);
  document.addEventListener('focusin', onFocusIn);
  return () => {
    document.removeEventListener('pointerdown', onPointerDown, true);
    document.removeEventListener('mousedown', onMouseDown, true);
    document.removeEventListener('click', onClick, true);
    document.removeEventListener('keydown', forget, true);
    document.removeEventListener('focusin', onFocusIn);
  };
}
