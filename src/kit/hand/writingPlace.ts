import { rememberFocus } from './focusHandover';
import { CONTROL, endEvent, holdEntry, TABLE, TEXT_FIELD, VALUE } from './keyOwner';
import { isTypedKey } from './keys';

/** They keep the focus until they have changed, as some browsers close a list that loses it. */
const CHANGED_BY_PRESS = 'select, [type="range"]';
/** The field of a list is left by any press, and getting the focus back would open the list again. */
const WRITTEN_IN = `:is(${TEXT_FIELD}):not([role="combobox"])`;
const SAVED_AS_TYPED = '[contenteditable], [data-saved-as-typed]';
/** Letters do something there, or keys other than these. */
const TAKES_KEYS = `${TEXT_FIELD}, ${CHANGED_BY_PRESS}, audio, video, [role="combobox"], [role="menu"] *, [role="listbox"] *`;
const WORD_MS = 1000;
/** Where a press opens a field beside the text. */
const OPENED = `${VALUE}, form`;

/** Menus and dialogs stand beside the application. For a moment after them, nothing has the focus. */
const isInApplication = (part: Element | null) => document.querySelector('main')?.closest('body > *')?.contains(part);

/** Also a card, which Enter and blanks open. */
const isButton = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.matches(`${CONTROL}, [tabindex="0"]`) && !target.matches(TAKES_KEYS);

/** A line of a page that nobody writes in is a button for the keyboard, and a text for the mouse. */
const SHOWN_TEXT = '[data-rich-text-display]';

/** What was pressed comes before what stands around it, such as a label. In a table, whoever presses something goes on there. */
function controlAt(target: EventTarget | null): HTMLElement | null {
  const pressed = target instanceof Element ? target.closest<HTMLElement>(`${CONTROL}, ${TEXT_FIELD}, label`) : null;
  return pressed?.closest(`${TEXT_FIELD}, ${SHOWN_TEXT}, ${TABLE}`) ? null : pressed;
}

let place: { text: Element; control: HTMLElement; giveFocusBack: () => boolean } | null = null;

/** For a text that goes with its screen: the link that was pressed has the keys now, such as a page in the sidebar. */
export function leaveWritingPlace(): void {
  const { activeElement: text } = document;
  const link = place?.text === text && place?.control.matches('a') ? place.control : null;
  place = null;
  if (text instanceof HTMLElement) text.blur();
  link?.focus({ preventScroll: true });
}

/**
 * For the whole window: whoever writes and presses a control with the mouse or a finger goes on writing at the same place. What
 * the press opens has the keys until it closes.
 */
export function keepWritingPlace(): () => void {
  const isOpened = (part: Element | null) => place && part !== place.text && part?.closest(OPENED);
  const giveFocusBack = () => {
    if (place) holdEntry(place.text);
    place?.giveFocusBack();
  };
  /** Whether the press has led there, or what has taken the place of a control that is gone. Others were gone to on purpose. */
  const isPressed = (part: Element) =>
    !place?.control.isConnected || place.control.contains(part) || part.contains(place.control);
  const onPointerDown = ({ target }: Event) => {
    const { activeElement: text } = document;
    const control = controlAt(target);
    if (!control) {
      // A press beside an open menu only closes it.
      if (isInApplication(text)) place = null;
    } else if (text?.matches(WRITTEN_IN) && text.closest('main') && !isOpened(text)) {
      place = { text, control, giveFocusBack: rememberFocus() };
    } else if (place && isInApplication(control)) place.control = control;
  };
  const onMouseDown = (event: Event) => {
    const isHeld = place?.text === document.activeElement && place?.text.matches(SAVED_AS_TYPED);
    // A text that needs no leaving to be saved keeps the focus, and a phone its keyboard as it is.
    if (isHeld && controlAt(event.target)?.matches(`:not(${CHANGED_BY_PRESS})`)) event.preventDefault();
  };
  const onFocusIn = ({ type, target }: Event) => {
    const isControl = controlAt(target) && isInApplication(document.activeElement);
    // What the text saves when it is left is saved by now. One that gets the focus back has its caret at the start.
    if (
      isControl
        ? type === 'change' || (isButton(target) && isPressed(target))
        : type === 'focusin' && target === place?.text
    )
      giveFocusBack();
  };
  const onClick = () =>
    requestAnimationFrame(() => {
      // A press on free room beside a menu has closed it.
      if (document.activeElement === document.body) giveFocusBack();
    });
  const onKeyDown = ({ key }: KeyboardEvent) => {
    const { activeElement } = document;
    if (!isInApplication(activeElement)) return;
    // An open list would have taken the key itself.
    if (activeElement?.matches(CHANGED_BY_PRESS)) giveFocusBack();
    if (key === 'Tab' || !isOpened(activeElement)) place = null;
  };

  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  document.addEventListener('pointerdown', onPointerDown, options);
  document.addEventListener('mousedown', onMouseDown, options);
  document.addEventListener('click', onClick, options);
  document.addEventListener('keydown', onKeyDown, options);
  for (const type of ['change', 'focusin']) document.addEventListener(type, onFocusIn, { signal: ended.signal });
  return () => ended.abort();
}

/** For the whole window: where somebody types words on a button, the blanks and line breaks among them press nothing. */
export function keepWordsFromButtons(): () => void {
  let letter: KeyboardEvent | null = null;
  let isOfWords = false;
  const onKey = (event: KeyboardEvent) => {
    const { type, key, target, timeStamp } = event;
    if (type === 'keydown' && !event.repeat) {
      const isAfterLetter = letter?.target === target && timeStamp - letter.timeStamp < WORD_MS;
      const isPress = [' ', 'Enter'].includes(key) && !event.ctrlKey && !event.metaKey && !event.altKey;
      isOfWords = isPress && isAfterLetter && isButton(target);
      if (isTypedKey(event)) letter = event;
    }
    if (isOfWords) endEvent(event);
  };
  const ended = new AbortController();
  for (const type of ['keydown', 'keyup'] as const) {
    window.addEventListener(type, onKey, { capture: true, signal: ended.signal });
  }
  return () => ended.abort();
}
