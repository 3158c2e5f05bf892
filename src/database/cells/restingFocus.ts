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

/** What has the focus in a cell: its value, or the field in which that is edited. */
export function valueIn(cell: Element): HTMLElement | null {
  for (const selector of VALUES) {
    const value = cell.querySelector<HTMLElement>(selector);
    if (value) return value;
  }
  return null;
}

/** Puts the focus on what adds the next row, so that names can be typed one after the other. */
export function restAfterNewRow(target: EventTarget): () => void {
  const nearest = target instanceof Element ? findAddsRow(target) : null;
  const isHeading = nearest !== null && target instanceof Element && isAbove(nearest, target);
  const last = nearest?.closest('table')?.querySelector<HTMLElement>('tfoot [data-adds-row]');
  return () => {
    const button = nearest?.isConnected ? nearest : last;
    button?.focus({ preventScroll: true });
    // The heading of a long group or day stays where it is, or the view would jump with each name.
    if (button !== nearest || !isHeading) button?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
}

/** The value that keys have led to, until it is written in, pressed or left. */
let reached: { value: Element; leadsOn: boolean; isEntered: boolean } | null = null;

/** The value that has the focus is open to write in. */
export function openReached(): void {
  reached = null;
}

function noteReached(value: Element, leadsOn: boolean, isEntered = false): void {
  reached = { value, leadsOn, isEntered };
  for (const type of ['input', 'pointerdown', 'blur']) value.addEventListener(type, openReached, { once: true });
}

/** Leads to a value by keys. It is at rest there, with all of its text selected, so that a letter begins it anew. */
export function leadTo(value: HTMLElement): void {
  value.focus({ preventScroll: true });
  if (isTextField(value)) value.select();
  noteReached(value, false);
}

/** For the value that has the focus: Tab leads on from it, and where an entry has just ended, so does Enter. */
export function letKeysLeadOn(isEntered: boolean): void {
  // Who checks a box beside a text writes on there.
  if (document.activeElement && !isEntryHeld()) noteReached(document.activeElement, true, isEntered);
}

export const isAtRest = (value: Element): boolean => reached?.value === value;

/** Whether Tab leads on from a value at rest to the next cell, as from an edited one, past what else its cell offers. */
export const leadsOnByTab = (value: Element): boolean => isAtRest(value) && reached?.leadsOn === true;

/** What follows from a key on a value, or in its field. */
export function effectOn(event: KeyboardEvent | ReactKeyboardEvent): KeyEffect {
  const { target: value } = event;
  if (!(value instanceof Element)) return null;
  if (isTextField(value) && !isAtRest(value)) {
    const { value: text, selectionStart, selectionEnd } = value;
    const [start, end] = [selectionStart ?? 0, selectionEnd ?? 0];
    return effectOfKey(event, { isOpen: true, text, start, end, hasLines: value instanceof HTMLTextAreaElement });
  }
  const isEntered = isAtRest(value) && reached?.isEntered === true && value.closest('table') !== null;
  const kind = (value.matches('[role="checkbox"]') && 'box') || (value.matches('[aria-haspopup]') && 'list') || 'text';
  const effect = effectOfKey(event, { isOpen: false, isEntered, kind });
  return effect === 'begin' && isEntryHeld() ? null : effect;
}

/**
 * Where the focus goes after a key has ended an edit. It rests on the value, and Enter leads on from there in a table. Where
 * it cannot, one goes on at the end of a text: the next words may be meant as a second line. A text is always ready to type
 * into, so one that Escape has not changed is left for what is around it. Gives what to call once the cell is drawn without
 * its editor.
 */
export function restAfterKey(target: EventTarget, key: string, isUnchanged = false): () => void {
  const cell = target instanceof Element ? target.closest<HTMLElement>(CELL) : null;
  return () => {
    const value = cell && valueIn(cell);
    if (!value) return;
    const isText = value instanceof HTMLTextAreaElement;
    const isLeft = isText && key === 'Escape' && isUnchanged;
    // In the panel of a row or a page, the value has no cell that takes the focus.
    const place = isLeft ? cell.closest<HTMLElement>('td, [role="dialog"], aside') : value;
    place?.focus({ preventScroll: true });
    if (key === 'Enter') passKeyOn(new KeyboardEvent('keydown', { key }), value);
    if (document.activeElement !== place) return;
    place?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    if (!isText || isLeft) return;
    value.click();
    openReached();
    goToEnd(value);
  };
}

/** A key in the field of a value; `end` stores what was typed, or gives it up. */
export function pressInField(event: ReactKeyboardEvent<ValueField>, end: () => void): void {
  const { currentTarget: field, key } = event;
  const wasAtRest = isAtRest(field);
  const effect = effectOn(event);
  if (effect === 'store' || effect === 'drop') end();
  if (effect === 'line') document.execCommand('insertLineBreak');
  // An arrow key that has led to no other value is for the letters.
  if (effect === 'open' || effect === 'end' || (effect === 'lead' && wasAtRest && key !== 'Tab')) {
    openReached();
    goToEnd(field);
  }
  if (effect && effect !== 'lead' && effect !== 'begin') event.preventDefault();
}

/** Opens the field of a value at rest, for the first key of an entry, or to go on at its end. */
export function openByKey(event: ReactKeyboardEvent, open: () => void): void {
  const effect = effectOn(event);
  // The field takes the focus before the browser writes the character.
  if (effect === 'begin' || effect === 'end') open();
  if (effect === 'end') queueMicrotask(() => isTextField(document.activeElement) && goToEnd(document.activeElement));
}

/** A key in something that a value has opened, at the end of the document, counts as pressed on the value itself. */
export function passKeyOn(event: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'preventDefault'>, value: HTMLElement): void {
  const { key, shiftKey } = event;
  value.focus({ preventScroll: true });
  letKeysLeadOn(true);
  const press = new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true });
  // Only in a table, Enter leads on.
  const isEnd = key === 'Enter' && !value.closest('table');
  if (isEnd || !value.dispatchEvent(press)) event.preventDefault();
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
