import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { focusFirstOf } from '../../kit/hand/focusHandover';
import { isEntryHeld } from '../../kit/hand/keyOwner';
import { tabStopsOf } from '../../kit/hand/keys';
import { findAddsRow, isAbove } from './addsRow';
import { goToEnd, isTextField, type ValueField } from './valueField';
import { effectOfKey, type KeyEffect } from './valueKeys';

const CELL = '.notion-db-cell';

/** Best first. The row's handle and checkbox come before its name, and an address before the button that edits it. */
const VALUES = [
  '.title-cell-name',
  '[aria-haspopup="dialog"]',
  '[data-opens-value]',
  'input, textarea, select, button, a[href], [tabindex="0"]',
];

/** A cell that has the focus itself stands for the field in it. */
const KINDS = [
  ['[role="checkbox"]', 'box'],
  ['[aria-haspopup]', 'list'],
  ['input, textarea, td', 'field'],
] as const;

/** What has the focus in a cell: its value, or the field in which that is edited. */
export function valueIn(cell: Element): HTMLElement | null {
  for (const selector of VALUES) {
    const value = cell.querySelector<HTMLElement>(selector);
    if (value) return value;
  }
  return null;
}

/** Puts the focus on what adds the next row, so that names can be typed one after the other. */
export function restAfterNewRow(target: Element): () => void {
  const nearest = findAddsRow(target);
  const isHeading = nearest !== null && isAbove(nearest, target);
  const last = nearest?.closest('table')?.querySelector<HTMLElement>('tfoot [data-adds-row]');
  return () => {
    const button = nearest?.isConnected ? nearest : last;
    button?.focus({ preventScroll: true });
    // The heading of a long group or day stays where it is, or the view would jump with each name.
    if (button !== nearest || !isHeading) button?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
}

/** Tab leads on from a value that was closed, and Enter as well from one that was entered. */
type Past = 'none' | 'closed' | 'entered';

/** The value that keys have led to, until it is written in, pressed or left. */
let reached: { value: Element; past: Past } | null = null;

/** The value that has the focus is open to write in. */
export function openReached(): void {
  reached = null;
}

/** The value that has the focus is at rest, unless somebody checks a box beside a text and writes on there. */
export function restHere(past: Past): void {
  const { activeElement: value } = document;
  if (!value || isEntryHeld()) return;
  // Outside a table, Enter has nowhere to lead.
  reached = { value, past: past === 'entered' && !value.closest('table') ? 'closed' : past };
  for (const type of ['input', 'pointerdown', 'blur']) value.addEventListener(type, openReached, { once: true });
}

/** The field that has the focus is open to write in, from its end on. */
export function goOnAtEnd(): void {
  openReached();
  if (isTextField(document.activeElement)) goToEnd(document.activeElement);
}

/** Leads to a value by keys. All of its text is selected there, so that a letter begins it anew. */
export function leadTo(value: HTMLElement, past: Past = 'none'): void {
  value.focus({ preventScroll: true });
  if (isTextField(value)) value.select();
  restHere(past);
}

/** What has come before at a value at rest; undefined for any other. */
export const pastOf = (value: Element): Past | undefined => (reached?.value === value ? reached.past : undefined);

/** What follows from a key on a value, or in its field. */
export function effectOn(event: KeyboardEvent | ReactKeyboardEvent): KeyEffect {
  const { target: value } = event;
  if (!(value instanceof Element)) return null;
  if (isTextField(value) && !pastOf(value)) {
    const { value: text, selectionStart, selectionEnd } = value;
    const [start, end] = [selectionStart ?? 0, selectionEnd ?? 0];
    return effectOfKey(event, { isOpen: true, text, start, end, hasLines: value instanceof HTMLTextAreaElement });
  }
  const kind = KINDS.find(([selector]) => value.matches(selector))?.[1] ?? 'text';
  const effect = effectOfKey(event, { isOpen: false, isEntered: pastOf(value) === 'entered', kind });
  return effect === 'begin' && isEntryHeld() ? null : effect;
}

/** A key beside a value, on its cell or in what it has opened at the end of the document, counts as pressed on the value. */
export function passKeyOn(event: KeyboardEvent | ReactKeyboardEvent, value: Element | null, past?: Past): void {
  if (!(value instanceof HTMLElement) || value === event.target) return;
  leadTo(value, past);
  const { key, shiftKey } = event;
  const press = new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true });
  // The Enter that has ended an entry does not open the value again where it cannot lead on.
  const isEnd = key === 'Enter' && past === 'entered' && pastOf(value) !== 'entered';
  if (isEnd || !value.dispatchEvent(press)) event.preventDefault();
}

/**
 * Ends an edit by a key. Then the focus rests on the value, and Enter leads on from there in a table. Where it cannot, one
 * goes on at the end of a text: the next words may be meant as a second line. A text is always ready to type into, so one
 * that Escape has not changed is left for what is around it.
 */
export function endByKey(key: string, field: Element, end: () => void, rest?: () => void): void {
  const cell = field.closest<HTMLElement>(CELL);
  const typed = isTextField(field) && field.value;
  const restOnValue = () => {
    const value = cell && valueIn(cell);
    if (!value) return;
    const isText = value instanceof HTMLTextAreaElement;
    const isLeft = isText && key === 'Escape' && value.value === typed;
    // In the panel of a row or a page, the value has no cell that takes the focus.
    const place = isLeft ? cell.closest<HTMLElement>('td, [role="dialog"], aside') : value;
    place?.focus({ preventScroll: true });
    if (key === 'Enter') passKeyOn(new KeyboardEvent('keydown', { key }), value, 'entered');
    if (document.activeElement !== place) return;
    place?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    if (!isText || isLeft) return;
    value.click();
    goOnAtEnd();
  };
  end();
  // By then, the cell is drawn without its editor.
  queueMicrotask(rest ?? restOnValue);
}

/** A key in the field of a value; `end` stores what was typed, or gives it up, and `rest` leads elsewhere than to the value. */
export function pressInField(event: ReactKeyboardEvent<ValueField>, end: () => void, rest?: () => void): void {
  const { currentTarget: field, key } = event;
  const wasAtRest = pastOf(field) !== undefined;
  const effect = effectOn(event);
  if (effect === 'store' || effect === 'drop') endByKey(key, field, end, rest);
  if (effect === 'line') document.execCommand('insertLineBreak');
  // An arrow key that has led to no other value is for the letters.
  if (effect === 'end' || (effect === 'lead' && wasAtRest && key !== 'Tab')) goOnAtEnd();
  if (effect && effect !== 'lead' && effect !== 'begin') event.preventDefault();
}

/**
 * A key on a value at rest. `open` gives the focus to its field, before the browser writes a first character there, or to
 * what opens that and takes the key as well. `press` does what a click does, for a value that is no button by itself.
 */
export function pressAtRest(event: ReactKeyboardEvent, open: (effect: KeyEffect) => void, press?: () => void): void {
  const effect = effectOn(event);
  if (effect === 'open' && press) {
    event.preventDefault();
    event.stopPropagation();
    press();
  }
  if (effect !== 'begin' && effect !== 'end') return;
  if (effect === 'end') event.preventDefault();
  open(effect);
  queueMicrotask(() => {
    if (!isTextField(document.activeElement)) passKeyOn(event, document.activeElement);
    else if (effect === 'end') goOnAtEnd();
  });
}

/**
 * For what stands around a list of values outside a table: Tab leads from value to value there as well, and only after the
 * last one to all else in the list, such as the buttons that rename and delete.
 */
export function leadThroughValues(event: ReactKeyboardEvent<HTMLElement>): void {
  const { target, currentTarget, key, shiftKey } = event;
  if (key !== 'Tab' || event.defaultPrevented || !(target instanceof HTMLElement)) return;
  const stops = tabStopsOf(currentTarget);
  const values = [...currentTarget.querySelectorAll(CELL)].map(valueIn);
  const isBeside = (stop: HTMLElement) => stop.closest('dl') !== null && !values.includes(stop);
  const order = [...stops.filter((stop) => !isBeside(stop)), ...stops.filter(isBeside)];
  const place = order.indexOf(target);
  if (place < 0) return;
  const next = focusFirstOf(shiftKey ? order.slice(0, place).reverse() : order.slice(place + 1));
  // Past the ends, the browser goes on from the outermost stop.
  if (!next) return void focusFirstOf(shiftKey ? stops : stops.reverse());
  event.preventDefault();
  next.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  leadTo(next);
}
