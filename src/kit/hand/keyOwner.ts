/** Where one writes: it takes every key. */
export const TEXT_FIELD =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type="checkbox"], [type="radio"], [type="range"], [type="file"])';

export const CONTROL =
  'button, a[href], input, select, summary, audio, video, [role="button"], [role="checkbox"], [role="switch"], [role="slider"]';

/** For a part of the app that takes the keys of all that is in it, as a page and a database do. */
export const takesKeys = { 'data-takes-keys': true };
const OWNER = '[data-takes-keys]';

/** The same for a database, where a letter begins an entry in whatever has the focus. */
export const takesEntries = { 'data-takes-keys': 'entries' };
export const TABLE = '[data-takes-keys="entries"]';

/** For a value that stands beside the text of a page: what was changed last there is no change of the text. */
export const keepsKeys = { 'data-keeps-keys': true };
export const VALUE = '[data-keeps-keys]';
const HOLDS_VALUES = `${OWNER}, ${VALUE}`;
const PLACE = `${HOLDS_VALUES}, [role$="dialog"], [role="menu"], [role="listbox"]`;

/** For a field in such a part that has nothing yet which keys could change: they are for what is around the part. */
export const leavesKeys = { 'data-leaves-keys': true };
const LEAVING = '[data-leaves-keys]';

/** The places that were used, the latest last; null stands for what belongs to none. */
let used: (Element | null)[] = [];

function noteUse(place: Element | null): void {
  used = [...used.filter((other) => other !== place && other?.isConnected !== false), place];
}

const lastOf = (kind: string) => used.findLast((place) => place?.isConnected && place.matches(kind));

/** A place that is gone has handed the keys back to the one that it was opened from. */
const lastPlace = () => used.findLast((place) => place?.isConnected !== false) ?? null;

function placeOf(part: Element | null): Element | null {
  const place = part?.closest(PLACE) ?? null;
  return part?.matches(LEAVING) ? placeOf(place?.parentElement ?? null) : place;
}

function placeOfHighlight(): Element | null {
  const { anchorNode, isCollapsed } = document.getSelection() ?? {};
  return isCollapsed ? null : placeOf(anchorNode instanceof Element ? anchorNode : (anchorNode?.parentElement ?? null));
}

/** Where only what surrounds a place has the focus, such as the window's body, the keys are for the one that was used last. */
function placeOfFocus({ activeElement } = document): Element | null {
  const place = placeOf(activeElement);
  if (!activeElement || (place && place !== activeElement)) return place;
  return [placeOfHighlight(), lastPlace()].find((inner) => inner && activeElement.contains(inner)) ?? place;
}

/** What was pressed last while a text has kept the focus, or has it back. Until somebody writes on, undo is for that. */
function pressedBesideText({ activeElement } = document): Element | null {
  const latest = lastPlace();
  return activeElement?.matches(TEXT_FIELD) && !latest?.contains(activeElement) ? latest : null;
}

export const endEvent = (event: Event) => {
  event.preventDefault();
  event.stopPropagation();
};

/** A value has nothing to undo, and what was written before it stays. */
function keepTextBeforeValue(event: KeyboardEvent): void {
  const isUndo = (event.ctrlKey || event.metaKey) && /^[zy]$/i.test(event.key);
  if (isUndo && pressedBesideText()?.matches(VALUE)) endEvent(event);
}

/** The browser also undoes in a text that was left, when what has the focus has nothing to undo. */
function keepLeftText(event: InputEvent): void {
  const { inputType, target } = event;
  if (!inputType.startsWith('history')) noteUse(placeOfFocus());
  else if (!(target instanceof Node && target.contains(document.activeElement))) endEvent(event);
}

/** The browser replaces what is selected in a field even when no words are pasted, as from a copied picture. */
function keepFromEmptyPaste(event: ClipboardEvent): void {
  const { target, clipboardData } = event;
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  if (isField && target.value !== '' && clipboardData?.getData('text/plain') === '') event.preventDefault();
}

let held: Element | null = null;

/** For what is about to get the focus back although nobody goes there: until somebody does, no key begins an entry in it. */
export function holdEntry<Target extends Element>(target: Target): Target {
  held = target;
  return target;
}

export const isEntryHeld = (): boolean => held !== null && held === document.activeElement;

if (typeof document !== 'undefined') {
  const notePress = ({ target }: Event) => {
    held = null;
    noteUse(target instanceof Element ? placeOf(target) : null);
  };
  const noteFocus = () => {
    if (isEntryHeld()) return;
    held = null;
    noteUse(placeOfFocus());
  };
  document.addEventListener('pointerdown', notePress, true);
  document.addEventListener('focusin', noteFocus, true);
  document.addEventListener('keydown', keepTextBeforeValue, true);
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

/** The next keys are for the place that `part` belongs to; what surrounds it goes on with keys of its own, such as Escape. */
export function giveKeysTo(part: Element): void {
  const around = part.closest<HTMLElement>('[tabindex="-1"]');
  if (around) around.focus({ preventScroll: true });
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  noteUse(placeOf(part));
}

/**
 * As `keysIn`, for a page or a chat, which also takes the keys of what stands around it, unless they go into a text there:
 * of its panel, its header and the bars of the app. Beside several of them, they are for the one that was used last.
 */
export function keysOnScreen(part: Element): Keys {
  const place = placeOfFocus();
  const own = placeOf(part);
  const latest = lastOf(OWNER);
  const isAround = place ? place.contains(own) : !latest || own?.contains(latest);
  const keys = keysIn(place);
  return place === own || (isAround && keys !== 'text') ? keys : null;
}

/**
 * As `keysOnScreen`, for undo and redo. From around a page, they are for its text only if that was used last: what was changed
 * in a table or a value since is no change of the text.
 */
export function undoKeysOnScreen(part: Element): Keys {
  if (pressedBesideText() === placeOf(part)) return 'place';
  const latest = lastOf(HOLDS_VALUES);
  return !latest || latest === placeOf(part) ? keysOnScreen(part) : keysIn(part);
}
