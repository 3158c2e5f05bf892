// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { giveKeysTo, keysIn, keysOnScreen, undoKeysOnScreen } from './keyOwner';

// The table is nested in the page and the row in the panel, while `main` can hold the focus but is
// no place itself. The tests share this markup and the record of used places, so what one does
// carries over to the next.
document.body.innerHTML = `
  <input id="search" />
  <main id="main" tabindex="-1">
    <section id="page" data-takes-keys>
      <p id="line">A line</p>
      <div id="picture" tabindex="-1"></div>
      <textarea id="text"></textarea>
      <input id="task" type="checkbox" />
      <section id="table" data-takes-keys tabindex="-1">
        <input id="name" data-leaves-keys />
        <button id="cell"></button>
      </section>
    </section>
  </main>
  <div role="dialog" id="panel" tabindex="-1">
    <button id="close"></button>
    <input id="count" data-keeps-keys />
    <section id="row" data-takes-keys><p id="words"></p></section>
  </div>
  <button id="bar"></button>
  <div id="menu" role="menu"><button id="item"></button></div>
  <div role="dialog"><input id="task-text" /></div>`;

const find = (id: string) => document.getElementById(id) ?? document.body;

/** Whom a key is for when an element has the focus: the page, or the table in it. */
const owners = () => ({ page: keysIn(find('page')), table: keysIn(find('table')) });
const NOBODY = { page: null, table: null };
/**
 * A dispatched event moves no focus, unlike a real press. The place is noted first; then the blur
 * leaves the body with the focus, so that the record of used places decides.
 */
const press = (id: string) => {
  find(id).dispatchEvent(new Event('pointerdown', { bubbles: true }));
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
};

it.each([
  ['text', { ...NOBODY, page: 'text' }],
  ['task', { ...NOBODY, page: 'control' }],
  ['picture', { ...NOBODY, page: 'place' }],
  ['cell', { ...NOBODY, table: 'control' }],
  ['table', { ...NOBODY, table: 'place' }],
  // An empty name has nothing to undo: what is around it does.
  ['name', { ...NOBODY, page: 'text' }],
  ['item', NOBODY],
  ['task-text', NOBODY],
  ['search', NOBODY],
])('gives the keys to the nearest place around what has the focus: %s', (id, expected) => {
  find(id).focus();
  expect(owners()).toEqual(expected);
});

it('gives the keys to the place that was used last while nothing in it has the focus', () => {
  press('line');
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
  find('main').focus();
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
  press('cell');
  expect(owners()).toEqual({ ...NOBODY, table: 'place' });
  press('item');
  expect(owners()).toEqual(NOBODY);
  // What has closed hands them back to where it was opened from.
  find('menu').remove();
  expect(owners()).toEqual({ ...NOBODY, table: 'place' });
  // Focusing `main` would by itself confirm the table as used last; `giveKeysTo` notes the page
  // after that, so the page wins.
  giveKeysTo(find('line'));
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
});

it('gives a page also the keys of what stands around it, unless a text or a value there has them', () => {
  const pages = () => [keysOnScreen(find('line')), keysOnScreen(find('words'))];
  press('line');
  find('bar').focus();
  expect(pages()).toEqual(['control', null]);
  find('search').focus();
  expect(pages()).toEqual([null, null]);
  find('panel').focus();
  // The panel contains the row, so the row takes its keys without having been pressed in this
  // test.
  expect(pages()).toEqual([null, 'place']);
  find('close').focus();
  expect(pages()).toEqual([null, 'control']);
  find('count').focus();
  expect(pages()).toEqual([null, null]);
  // Of two pages, the one that was used last.
  press('words');
  find('bar').focus();
  expect(pages()).toEqual([null, 'control']);
  press('cell');
  find('bar').focus();
  // The press went to the table, but the page contains it and so counts as the one used last.
  expect(pages()).toEqual(['control', null]);
});

it.each([
  ['line', 'bar', 'control'],
  ['line', 'picture', 'place'],
  // What was changed last is no change of the text.
  ['cell', 'bar', null],
  ['cell', 'picture', 'place'],
])('undoes in a page after a press on %s and then on %s: %s', (used, next, expected) => {
  press(used);
  find(next).focus();
  // After the cell, focusing the bar leaves the table as the last place that holds changes, so the
  // page gets null. The picture lies in the page, so focusing it makes the page the latest again.
  expect(undoKeysOnScreen(find('line'))).toBe(expected);
});

it('leaves the text of a panel alone after a value above it was changed', () => {
  press('words');
  find('close').focus();
  expect(undoKeysOnScreen(find('words'))).toBe('control');
  find('count').focus();
  find('close').focus();
  // The close button belongs to the panel, which is no holder of changes: the first time the row
  // is still the latest that is one, the second time the value is.
  expect(undoKeysOnScreen(find('words'))).toBeNull();
});
