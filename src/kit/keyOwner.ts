/** Where one writes: it takes every key. */
export const TEXT_FIELD =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type="checkbox"], [type="radio"], [type="range"], [type="file"])';

const CONTROL =
  'button, a[href], input, select, summary, audio, video, [role="button"], [role="switch"], [role="slider"]';

/** For a part of the app that takes the keys of all that is in it, as a page and a database do. */
export const takesKeys = { 'data-takes-keys': true };
const PLACE = '[data-takes-keys], [role$="dialog"], [role="menu"], [role="listbox"]';

/** For a field in such a part that has nothing yet which keys could change: they are for what is around the part. */
export const leavesKeys = { 'data-leaves-keys': true };
const LEAVING = '[data-leaves-keys]';

let lastPlace: Element | null = null;

function placeOf(part: Element | null): Element | null {
  const place = part?.closest(PLACE) ?? null;
  return part?.matches(LEAVING) ? placeOf(place?.parentElement ?? null) : place;
}

function placeOfHighlight(): Element | null {
  const { anchorNode, isCollapsed } = document.getSelection() ?? {};
  return isCollapsed ? null : placeOf(anchorNode instanceof Element ? anchorNode : (anchorNode?.parentElement ?? null));
}

/** Where only the window's body has the focus, or what else surrounds it, the keys are for the place that was used last. */
function placeOfFocus({ activeElement } = document): Element | null {
  const place = placeOf(activeElement);
  if (place || !activeElement) return place;
  return [placeOfHighlight(), lastPlace].find((used) => used && activeElement.contains(used)) ?? null;
}

/** The browser also undoes in a text that was left, when what has the focus has nothing to undo. */
function keepLeftText(event: InputEvent): void {
  const { inputType, target } = event;
  if (!inputType.startsWith('history') || (target instanceof Node && target.contains(document.activeElement))) return;
  event.preventDefault();
  event.stopPropagation();
}

/** The browser replaces what is selected in a field even when no words are pasted, as from a copied picture. */
function keepFromEmptyPaste(event: ClipboardEvent): void {
  const { target, clipboardData } = event;
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  if (isField && target.value !== '' && clipboardData?.getData('text/plain') === '') event.preventDefault();
}

if (typeof document !== 'undefined') {
  const notePress = ({ target }: Event) => {
    lastPlace = target instanceof Element ? placeOf(target) : null;
  };
  const noteFocus = () => {
    lastPlace = placeOfFocus();
  };
  document.addEventListener('pointerdown', notePress, true);
  document.addEventListener('focusin', noteFocus, true);
  document.addEventListener('beforeinput', keepLeftText, true);
  document.addEventListener('paste', keepFromEmptyPaste, true);
}

type Keys = 'text' | 'control' | 'place' | null;

/**
 * Whose is this key? Whoever listens to the whole document asks it. Null: it is for another place than the one that `part`
 * belongs to. Else the key is for that place, or first for the text or the control in it that has the focus. Without a part
 * it tells of keys that are for no place at all.
 */
export function keysIn(part: Element | null): Keys {
  if (placeOfFocus() !== placeOf(part)) return null;
  const { activeElement } = document;
  if (activeElement?.matches(TEXT_FIELD)) return 'text';
  return activeElement?.matches(CONTROL) ? 'control' : 'place';
}

/** Takes the focus from what has it: the next keys are for the place that `part` belongs to. */
export function giveKeysTo(part: Element): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  lastPlace = placeOf(part);
}

/** As `keysIn`, for the main part of a screen, which also takes the keys that are for no place, as after a press beside it. */
export function keysOnScreen(part: Element | null): Keys {
  const free = keysIn(null);
  return keysIn(part) ?? (free === 'text' ? null : free);
}
