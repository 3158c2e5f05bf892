import { rememberFocus } from './focusHandover';
import { CONTROL, holdEntry, TABLE, TEXT_FIELD, VALUE } from './keyOwner';
import { isTypedKey } from './keys';

/** They keep the focus until they have changed, as some browsers close a list that loses it. */
const CHANGED_BY_PRESS = 'select, input[type="range"]';
const SAVED_AS_TYPED = '[contenteditable], [data-saved-as-typed]';

/** What a key presses, and letters do nothing to. */
const isButton = (target: EventTarget | null): target is Element =>
  target instanceof Element &&
  target.matches(CONTROL) &&
  !target.matches(`${TEXT_FIELD}, ${CHANGED_BY_PRESS}, audio, video, [role="slider"], [role="combobox"]`) &&
  !target.closest('[role="menu"], [role="listbox"]');

/**
 * For the whole window: whoever writes and presses a control with the mouse or a finger goes on writing at the same place. What
 * the press opens has the keys until it closes. In a table, whoever presses something goes on there.
 */
export function keepWritingPlace(): () => void {
  let place: { text: Element; giveFocusBack: () => boolean } | null = null;

  const giveFocusBack = () => {
    if (!place) return;
    holdEntry(place.text);
    place.giveFocusBack();
  };
  /** Menus and dialogs stand beside the application. For a moment after them, nothing has the focus. */
  const isInApplication = (part: Element | null) =>
    !!document.querySelector('main')?.closest('body > *')?.contains(part);
  const controlAt = (target: EventTarget | null) => {
    const control = target instanceof Element ? target.closest(`${CONTROL}, label`) : null;
    return control?.closest(`${TEXT_FIELD}, ${TABLE}`) ? null : control;
  };

  const onPointerDown = ({ target }: Event) => {
    const { activeElement: text } = document;
    if (!controlAt(target)) {
      // A press beside an open menu only closes it.
      if (isInApplication(text)) place = null;
    } else if (text?.matches(TEXT_FIELD) && text.closest('main') && !(place && text.closest(VALUE))) {
      place = { text, giveFocusBack: rememberFocus() };
    }
  };
  const onMouseDown = (event: Event) => {
    const control = controlAt(event.target);
    if (!control || control.matches(CHANGED_BY_PRESS) || place?.text !== document.activeElement) return;
    // A text that needs no leaving to be saved keeps the focus, and a phone its keyboard as it is.
    if (place?.text.matches(SAVED_AS_TYPED)) event.preventDefault();
  };
  const onFocusIn = ({ target }: Event) => {
    // What the text saves when it is left is saved by now. One that gets the focus back has its caret at the start.
    if (target === place?.text || (isButton(target) && controlAt(target) && isInApplication(target))) giveFocusBack();
  };
  const onChange = ({ target }: Event) => {
    if (target instanceof Element && target.matches(CHANGED_BY_PRESS) && isInApplication(target)) giveFocusBack();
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
    // A press has opened the field of a value, too.
    if (key === 'Tab' || !activeElement?.closest(VALUE)) place = null;
  };

  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  document.addEventListener('pointerdown', onPointerDown, options);
  document.addEventListener('mousedown', onMouseDown, options);
  document.addEventListener('click', onClick, options);
  document.addEventListener('change', onChange, options);
  document.addEventListener('keydown', onKeyDown, options);
  document.addEventListener('focusin', onFocusIn, { signal: ended.signal });
  return () => ended.abort();
}

const WORD_MS = 1000;

/**
 * For the whole window: where somebody types words on a button, such as after a press that took the focus along, the blanks
 * and line breaks among them press nothing.
 */
export function keepWordsFromButtons(): () => void {
  let letter: KeyboardEvent | null = null;
  let isOfWords = false;
  const onKey = (event: KeyboardEvent) => {
    const { type, key, target, timeStamp, repeat, ctrlKey, metaKey, altKey } = event;
    if (type === 'keydown' && !repeat) {
      const isPress = (key === ' ' || key === 'Enter') && !ctrlKey && !metaKey && !altKey;
      const isAfterLetter = letter?.target === target && timeStamp - letter.timeStamp < WORD_MS;
      isOfWords = isPress && isAfterLetter && isButton(target);
      if (isTypedKey(event)) letter = event;
    }
    if (!isOfWords) return;
    event.preventDefault();
    event.stopPropagation();
  };
  const ended = new AbortController();
  for (const type of ['keydown', 'keyup'] as const) {
    window.addEventListener(type, onKey, { capture: true, signal: ended.signal });
  }
  return () => ended.abort();
}
