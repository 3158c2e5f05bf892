// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ignoreStraySecondPresses } from './secondPress';

let pressed: string[] = [];
let stop = () => {};
beforeEach(() => {
  pressed = [];
  document.body.innerHTML = `<main>
    <button id="red">×</button><button id="tan">×</button><button id="next">Next month</button>
    <button id="new" data-once>New</button><input id="name" /><p id="text">Some words</p></main>`;
  document.querySelector('main')?.addEventListener('click', ({ target }) => {
    if (target instanceof Element) pressed.push(target.id);
  });
  stop = ignoreStraySecondPresses();
});
afterEach(() => stop());

/** Presses the element that lies under the pointer, at a place of the window. */
function press(id: string, timeStamp = 0, clientX = 100): void {
  const target = document.getElementById(id);
  for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click']) {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, clientX });
    target?.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
  }
}

it.each([
  ['does nothing to the next cross, which has moved under the pointer', 'red', 'tan', 1],
  ['does nothing to what lies below a button that has gone', 'red', 'text', 1],
  ['adds no second row', 'new', 'new', 1],
  ['leads one more month on', 'next', 'next', 2],
  ['reaches the field that has taken the place of a button', 'next', 'name', 2],
  ['selects a word', 'text', 'text', 2],
])('the second press of a double click %s', (_, first, second, count) => {
  press(first);
  press(second, 180);
  expect(pressed).toEqual([first, second].slice(0, count));
});

it.each([
  ['each of four steady presses', 400, 4],
  ['every other one of four that each follow like a double click', 180, 2],
])('counts %s', (_, gap, count) => {
  for (let time = 0; time < 4 * gap; time += gap) press('new', time);
  expect(pressed).toHaveLength(count);
});

it('counts presses that only follow quickly, elsewhere, after a key or after a drag', () => {
  press('red');
  press('tan', 0, 160);
  press('new');
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  press('new');
  document.body.dispatchEvent(new MouseEvent('pointerup', { bubbles: true, clientX: 300 }));
  press('new');
  expect(pressed).toEqual(['red', 'tan', 'new', 'new', 'new']);
});
