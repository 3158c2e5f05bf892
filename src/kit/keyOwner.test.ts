// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { giveKeysTo, keysIn, keysOnScreen } from './keyOwner';

// `main` can have the focus but is no place itself, so it serves for the case where what has the
// focus merely surrounds the place used last. `table` is a place within the page, and `name` in it
// leaves its keys to the page.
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
  <section id="chat" data-takes-keys></section>
  <div id="menu" role="menu"><button id="item"></button></div>
  <div role="dialog"><input id="task-text" /></div>`;

const find = (id: string) => document.getElementById(id);

/** Whom a key is for when an element has the focus: the page, the table in it, or nobody, whose keys the chat takes. */
const owners = () => ({
  page: keysIn(find('page')),
  table: keysIn(find('table')),
  screen: keysOnScreen(find('chat')),
});
const NOBODY = { page: null, table: null, screen: null };

// `search` lies in no place, so `keysIn(null)` answers 'text', which `keysOnScreen` turns into
// null: the chat must not take what is typed into a field. `item` and `task-text` belong to places
// by the role of the menu and the dialog, which match none of the three parts.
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
  find(id)?.focus();
  expect(owners()).toEqual(expected);
});

it('gives the keys to the place that was used last while nothing in it has the focus', () => {
  // The dispatched event notes the place without moving the focus. The blur then leaves the body
  // active, so `placeOfFocus` has to fall back on the noted place.
  const press = (id: string) => {
    find(id)?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  };
  press('line');
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
  // `main` contains the page, so `noteFocus` finds the page again and keeps it as the last place.
  find('main')?.focus();
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
  press('cell');
  expect(owners()).toEqual({ ...NOBODY, table: 'place' });
  // The removed menu is still the noted place, but the body no longer contains it. The keys are
  // then for no place, and the chat takes them.
  press('item');
  find('menu')?.remove();
  expect(owners()).toEqual({ ...NOBODY, screen: 'place' });
  giveKeysTo(document.querySelector('p') ?? document.body);
  expect(owners()).toEqual({ ...NOBODY, page: 'place' });
});
