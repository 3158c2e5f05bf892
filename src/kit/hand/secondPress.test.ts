// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endPress, ignoreStraySecondPresses } from './secondPress';

let pressed: string[] = [];
let stop = () => {};
beforeEach(() => {
  draw();
  stop = ignoreStraySecondPresses();
});
afterEach(() => stop());

function draw(): void {
  pressed = [];
  // A case that opens a page leaves the address at /notes, and a second press is judged by the
  // address of the first, so each drawing starts from /plans again.
  window.history.replaceState(null, '', '/plans');
  document.body.innerHTML = `<main>
    <ul><li><i>Red</i><button id="red" class="cross">×</button></li><li><i>Tan</i><button id="tan" class="cross">×</button></li></ul>
    <button id="next">Next month</button><button id="new" data-once>New</button><a id="page" href="/notes">Notes</a>
    <input id="name" /><input id="other" /><p id="text">Some words</p></main>`;
  document.querySelector('main')?.addEventListener('click', ({ target }) => {
    if (target instanceof Element) pressed.push(target.id);
  });
}

const find = (id: string) => document.getElementById(id);

/** Presses the element that lies under the pointer, at a place of the window. */
function press(id: string, timeStamp = 0, clientX = 100): void {
  // The pointerdown decides whether the other three are dropped. No pointerup is sent, as its
  // animation frame would write a real time into shownAt in place of the made-up one.
  for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click']) {
    // With detail 0 the click would pass for that of a key and get through even when the press is
    // ignored.
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, clientX });
    find(id)?.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
  }
}

/**
 * The whole entry goes, so isLike compares button with button and li with li, then stops, as the
 * li that has gone has no parent.
 */
const removeTag = () => find('red')?.closest('li')?.remove();
const openPage = () => window.history.pushState(null, '', '/notes');

/** Which of two presses count when the second one comes quickly, calmly, or so late that it is no double click. */
it.each([
  ['on a button that stays: all', 'next', 'next', () => {}, [2, 2, 2]],
  ['on a button that adds something: not the quick one', 'new', 'new', () => {}, [1, 2, 2]],
  ['on the next cross, where a tag has gone: not the quick one', 'red', 'tan', removeTag, [1, 2, 2]],
  ['on another cross, where the first has moved: only the late one', 'red', 'tan', () => {}, [1, 1, 2]],
  [
    'on what a button that has gone has uncovered: only the late one',
    'next',
    'text',
    () => find('next')?.remove(),
    [1, 1, 2],
  ],
  ['on another button, where one has gone: only the late one', 'red', 'next', removeTag, [1, 1, 2]],
  ['on a link that has led to a page: only the late one', 'page', 'page', openPage, [1, 1, 2]],
  ['on a text in a page that was opened: only the late one', 'text', 'name', openPage, [1, 1, 2]],
  ['in the field that a button has opened: all', 'next', 'name', () => find('name')?.focus(), [2, 2, 2]],
  ['in a field that has moved there: only the late one', 'next', 'other', () => find('name')?.focus(), [1, 1, 2]],
  ['on a word: all', 'text', 'text', () => {}, [2, 2, 2]],
])('counts second presses %s', (_, first, second, happens, counts) => {
  // 180 ms is quick, 400 is only within the 500 of a double click, and 600 is beyond both. The
  // listeners stay through all three rounds, so starts 5000 ms apart keep a round from counting as
  // a second press of the one before.
  const seen = [180, 400, 600].map((pause, index) => {
    const start = index * 5000;
    draw();
    press(first, start);
    happens();
    press(second, start + pause);
    return pressed.length;
  });
  expect(seen).toEqual(counts);
});

it.each([
  ['each of four steady presses', 400, 4],
  ['every other one of four that each follow like a double click', 180, 2],
])('counts %s', (_, gap, count) => {
  // With a gap of 180, the press at 0 counts and the one at 180 is ignored, which leaves last at
  // 0. So 360 is no longer quick and counts, and 540 is ignored again.
  for (let time = 0; time < 4 * gap; time += gap) press('new', time);
  expect(pressed).toHaveLength(count);
});

it('counts presses that only follow quickly, elsewhere, after a key or after a drag', () => {
  press('red');
  press('tan', 0, 160);
  press('new');
  // The key makes the last press forgotten, as the distant pointerup does below. Without them, the
  // next quick press on this data-once button would be dropped.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  press('new');
  document.body.dispatchEvent(new MouseEvent('pointerup', { bubbles: true, clientX: 300 }));
  press('new');
  expect(pressed).toEqual(['red', 'tan', 'new', 'new', 'new']);
});

it('clicks nothing with a press that has done its work, and counts the next one', () => {
  // The document hears the pointerdown after the window, whose listener has just set isIgnored to
  // false. In the other order the mark would be lost.
  document.addEventListener('pointerdown', endPress, { capture: true, once: true });
  press('next');
  expect(pressed).toEqual([]);
  press('next');
  expect(pressed).toEqual(['next']);
});
