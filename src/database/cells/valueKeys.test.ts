/*
 * Checks which effect a key has on a value, first at rest and then open to write in, by calling
 * `effectOfKey` directly without a page. Keys and states are written as short texts: `press` turns
 * "Shift+Enter" into the fields of a key event, and `open` turns "so|fa" into a text with its
 * caret. A row of a table pairs one state with a list of keys that must all have the same effect,
 * so a key that differs needs a row of its own.
 */
import { describe, expect, it } from 'vitest';
import { effectOfKey, type ValueState } from './valueKeys';

/** "Shift+Enter" as the browser reports it. */
function press(keys: string) {
  // The last part is the key and those before it are held. Space is spelled out because the lists
  // of keys are split at blanks.
  const held = keys.split('+');
  const key = held.pop() ?? '';
  const isHeld = (name: string) => held.includes(name);
  return {
    key: key === 'Space' ? ' ' : key,
    shiftKey: isHeld('Shift'),
    ctrlKey: isHeld('Ctrl'),
    metaKey: isHeld('Meta'),
    altKey: isHeld('Alt'),
  };
}

/**
 * Each effect is written behind its key, as in "F2: end", so a failure shows which key differs.
 * Here null becomes the word "null", which stays distinct from "none".
 */
const effects = (state: ValueState, keys: string) =>
  keys.split(' ').map((key) => `${key}: ${effectOfKey(press(key), state)}`);
const all = (keys: string, effect: string | null) => keys.split(' ').map((key) => `${key}: ${effect}`);

const atRest = (kind: 'field' | 'text' | 'list' | 'box', isEntered = false): ValueState => ({
  isOpen: false,
  kind,
  isEntered,
});

/** An open text with its caret at "|", or what is selected between two of them. */
function open(marked: string, hasLines = false): ValueState {
  // For "so|fa" both ends are 2. For "|sofa|" the second mark is at 5, but the first one before it
  // is taken out of the text, so the end is 4.
  const start = marked.indexOf('|');
  return {
    isOpen: true,
    text: marked.replaceAll('|', ''),
    start,
    end: marked.lastIndexOf('|') - (marked.lastIndexOf('|') > start ? 1 : 0),
    hasLines,
  };
}

// The kinds part mainly at Enter and Space: a field goes to its end, a button or a list opens, and
// a box leads on with Enter but leaves Space to the browser.
describe('a key on a value at rest', () => {
  const OFTEN = 'Tab ArrowUp ArrowDown ArrowLeft ArrowRight';
  // Several rows share a name, so their titles also carry the index of the row.
  it.each([
    ['a value with a field', atRest('text'), 'a 7 Ctrl+v Meta+v Ctrl+x Backspace Delete', 'begin'],
    ['a value with a field', atRest('text'), 'Enter Shift+Enter Space', 'open'],
    ['a value with a field', atRest('text'), 'F2', 'end'],
    ['a value with a field', atRest('text'), OFTEN, 'lead'],
    [
      'a value with a field',
      atRest('text'),
      'Home End Ctrl+ArrowLeft Ctrl+ArrowDown Shift+ArrowUp Shift+Space',
      'none',
    ],
    ['a value with a field', atRest('text'), 'Ctrl+c Ctrl+z Shift PageDown Ctrl+Tab Alt+Tab', null],
    ['a field', atRest('field'), 'F2 Enter Shift+Enter Space', 'end'],
    ['a field', atRest('field'), 'a Ctrl+x Delete', 'begin'],
    ['a value that was just entered', atRest('text', true), `Enter ${OFTEN}`, 'lead'],
    ['a value that was just entered', atRest('text', true), 'a Ctrl+x', 'begin'],
    ['a list of choices', atRest('list'), 'a Ctrl+v', 'begin'],
    ['a list of choices', atRest('list'), 'Backspace Delete Ctrl+x', null],
    ['a list of choices', atRest('list'), 'Enter Space', 'open'],
    ['a box', atRest('box'), `Enter ${OFTEN}`, 'lead'],
    ['a box', atRest('box'), 'Space F2 x Delete Home', null],
  ])('%s: %#', (_, state, keys, effect) => expect(effects(state, keys)).toEqual(all(keys, effect)));
});

describe('a key in an open value', () => {
  // The plain left and right arrows are left out here, as they lead on at the ends of the text;
  // held with another key they only move or select.
  const CARET = 'a 7 Ctrl+v Ctrl+x Backspace Space Home End Ctrl+ArrowLeft Shift+ArrowRight';
  // Up looks at the text before the end of the selection and down at the text after its start. In
  // "so|fa\nchair" there is no line break before the caret, so up leads on, but there is one after
  // it, so down stays. A text that is selected whole has letters on both counts, so left and right
  // stay in it.
  it.each([
    ['writes and moves the caret', open('so|fa'), `${CARET} ArrowLeft ArrowRight`, null],
    ['leads on up and down, and stores', open('so|fa'), 'ArrowUp ArrowDown Tab', 'lead'],
    ['stores with Enter, whatever is held with it', open('so|fa'), 'Enter Shift+Enter Ctrl+Enter', 'store'],
    ['gives up what was typed', open('so|fa'), 'Escape', 'drop'],
    ['goes to the end', open('so|fa'), 'F2', 'end'],
    ['leads on at the end of the text', open('sofa|'), 'ArrowRight', 'lead'],
    ['leads on at its beginning', open('|sofa'), 'ArrowLeft', 'lead'],
    ['stays in a text that is selected', open('|sofa|'), 'ArrowLeft ArrowRight', null],
    ['leads up from the first line alone', open('so|fa\nchair', true), 'ArrowUp', 'lead'],
    ['leads up from the first line alone', open('so|fa\nchair', true), 'ArrowDown', null],
    ['leads down from the last line alone', open('sofa\nch|air', true), 'ArrowDown', 'lead'],
    ['leads down from the last line alone', open('sofa\nch|air', true), 'ArrowUp', null],
    ['begins a line in a text', open('so|fa', true), 'Shift+Enter Alt+Enter Ctrl+Enter Meta+Enter', 'line'],
    ['stores a text', open('so|fa', true), 'Enter', 'store'],
  ])('%s: %#', (_, state, keys, effect) => expect(effects(state, keys)).toEqual(all(keys, effect)));
});
