// @vitest-environment happy-dom
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, it } from 'vitest';
import { keepWordsFromButtons, keepWritingPlace, leaveWritingPlace } from './writingPlace';

// Both listen on the document or the window for the whole run, so they outlast the body that is
// drawn anew for each test, and so does what they remember.
keepWritingPlace();
keepWordsFromButtons();

const find = (id: string) => document.getElementById(id) as HTMLInputElement;

beforeEach(() => {
  // The div around main counts as the application. The dialog stands beside it, so keys typed
  // there do not drop the writing place.
  document.body.innerHTML = `
    <div>
      <nav><button id="star"></button><a id="page" href="#page">Plans</a></nav>
      <main>
        <textarea id="text">She says</textarea>
        <textarea id="title" data-saved-as-typed></textarea>
        <input type="checkbox" id="task" />
        <label id="word">Done <input type="checkbox" id="done" /></label>
        <label><textarea id="note"></textarea></label>
        <button id="play"><i id="sign"></i></button>
        <select id="language"><option>C</option><option>Go</option></select>
        <form><input id="name" /></form>
        <p id="room" tabindex="-1"></p>
        <section data-takes-keys="entries"><button id="cell"></button></section>
        <article id="card" tabindex="0"></article>
      </main>
    </div>
    <div role="dialog"><input id="search" /><button id="choice"></button></div>`;
});

const focused = () => document.activeElement?.id;

it.each([
  ['task', true],
  ['word', true],
  ['sign', true],
  ['star', true],
  // Its list has the keys until something is chosen.
  ['language', false],
  ['room', false],
  ['note', false],
  ['cell', false],
  ['search', false],
])('after a press on %s, one goes on writing: %s', async (pressed, isWriting) => {
  // Where writing goes on, title never loses the focus, as its mousedown is prevented, while text
  // loses it to a button and gets it back.
  for (const text of ['text', 'title']) {
    await userEvent.click(find(text));
    await userEvent.click(find(pressed));
    expect(focused() === text).toBe(isWriting);
  }
});

it('leaves the focus on the link that led to another screen, and on no button', async () => {
  for (const [pressed, focusedAfter] of [
    ['page', 'page'],
    ['star', ''],
  ] as const) {
    await userEvent.click(find('title'));
    await userEvent.click(find(pressed));
    // The press has left the focus in title, so the link gets it only here. After star the text is
    // merely blurred, and the body that is left has an empty id.
    leaveWritingPlace();
    expect(focused()).toBe(focusedAfter);
  }
});

it('gives the place back once what was pressed has changed or closed', async () => {
  await userEvent.click(find('text'));
  await userEvent.click(find('language'));
  // The select has kept the focus since the click; its change event is what gives it back.
  await userEvent.selectOptions(find('language'), 'Go');
  expect(focused()).toBe('text');

  for (const opened of ['search', 'name']) {
    await userEvent.click(find('play'));
    find(opened).focus();
    await userEvent.keyboard('abc');
    // This is what a closing dialog does when it returns the focus to its button. The place has
    // survived the typing, as search is outside the application and name is in a form.
    find('play').focus();
    expect(focused()).toBe('text');
  }
});

it('leaves the focus to whoever goes to a control by keyboard', async () => {
  await userEvent.click(find('text'));
  await userEvent.click(find('task'));
  // The first Tab drops the place and goes to title, so the checkbox can keep the focus that the
  // second one brings.
  await userEvent.tab();
  await userEvent.tab();
  expect(focused()).toBe('task');
  await userEvent.keyboard(' ');
  // The click had checked it, so the blank that reaches it unchecks it.
  expect(find('task').checked).toBe(false);
});

it('presses nothing with the blanks and line breaks of words', async () => {
  const seen: string[] = [];
  find('card').addEventListener('keydown', ({ key }) => seen.push(key));
  find('card').focus();
  await userEvent.keyboard('5 feb{Enter}');
  // The blank and the Enter each follow a letter on the card within a second and are stopped at
  // the window.
  expect(seen).toEqual(['5', 'f', 'e', 'b']);

  let presses = 0;
  find('play').addEventListener('click', () => {
    presses += 1;
  });
  find('play').focus();
  await userEvent.keyboard('big red lamp{Enter}');
  expect(presses).toBe(0);
  // A letter elsewhere is no word here.
  find('text').focus();
  await userEvent.keyboard('a');
  find('play').focus();
  // The last letter went to text, not to this button, so the blank presses it.
  await userEvent.keyboard(' ');
  expect(presses).toBe(1);
  await userEvent.keyboard('a');
  // Time stamps are real here, and 1050 ms is just past the 1000 for which a letter makes a word.
  await new Promise((resolve) => setTimeout(resolve, 1050));
  await userEvent.keyboard('{Enter}');
  expect(presses).toBe(2);
});
