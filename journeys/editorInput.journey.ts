/*
 * Drives the block editor in a browser through keys, mouse, clipboard and raw input events, and
 * checks the blocks, caret and saved content that come out. One served page address is shared by
 * the tests; open reads it, so it has to be set before a test navigates. A typical test empties a
 * one-block page with writeIntoEmptyPage, acts on it, and compares blocksOf, which reads the
 * document on screen, with a list of "type: text" strings. Where saving matters, savedTexts reads
 * the same form out of what the page recorded as saved. Typing a marker such as "|" or "!" is the
 * usual way to prove where the caret stands.
 */
import { type CDPSession, expect, type Page, test } from '@playwright/test';
import { type ServedPages, serveEditorPage } from '../bench/pages/serve';

/* The page editor under the hands of different people: keys, input methods, phones, screen readers, pastes. */

// Run serially: each further worker would build the page again.
test.describe.configure({ mode: 'default' });

/**
 * Assigned in beforeAll and read by open at the time of the call, so nothing at module level may
 * use it while the tests are being declared.
 */
let pages: ServedPages;
test.beforeAll(async () => {
  pages = await serveEditorPage();
});
// The arrow function puts off reading pages until the hook runs; naming pages.close here directly
// would read it while it is still undefined.
test.afterAll(() => pages.close());

/**
 * Waits for the first block as well as for the page load, because blocksOf reads once and would
 * return an empty list if the blocks were not drawn yet. A query that yields no blocks would
 * therefore time out here.
 */
async function open(page: Page, query = 'blocks=6'): Promise<void> {
  await page.goto(`${pages.address}/?${query}`);
  await page.locator('.block-container').first().waitFor();
}

/** Each block as "type: text". */
const blocksOf = (page: Page) =>
  page.locator('.block-editor-container .block-container').evaluateAll((blocks) =>
    blocks.map((block) => {
      // The first match in document order counts, so a toggle is reported with its heading and not
      // with its body: "toggle: Tog". A block without such an element, like a divider, gives
      // "divider: " with nothing behind the space.
      const text = block.querySelector('.rich-text-editor, [data-rich-text-display], [data-field-text]');
      // Works on a copy, since the placeholder is removed next and the live editor must keep its
      // own.
      const shown = text?.cloneNode(true) as Element | undefined;
      shown?.querySelector('.rich-text-placeholder')?.remove();
      // U+FEFF is an invisible character; without taking it out, a text that looks right or empty
      // would differ from the expected string.
      return `${block.getAttribute('data-block-type')}: ${(shown?.textContent ?? '').replaceAll('\uFEFF', '')}`;
    }),
  );

/**
 * Waits for the "Saved" notice first; otherwise the last recorded patch could lack the newest
 * typing. The result has the form of blocksOf, so one expected list serves for both.
 */
const savedTexts = async (page: Page) => {
  await expect(page.getByText('Saved', { exact: true })).toBeVisible();
  return page.evaluate(() => {
    // Patches without content are passed over, so a later one that changes something else does not
    // hide the text. If there is none with content, the result is an empty list and the comparison
    // fails plainly.
    const content = String(window.savedPages.findLast((patch) => patch.content)?.content ?? '[]');
    const blocks: Array<{ type: string; children?: Array<{ text: string }> }> = JSON.parse(content);
    // Marks split a text into several runs, which are joined here: "First " and a bold "bold"
    // become "First bold". Blocks saved without children count as empty.
    return blocks.map(({ type, children = [] }) => `${type}: ${children.map((run) => run.text).join('')}`);
  });
};

/**
 * Leaves one empty paragraph with the caret in it, which the callers take for granted. It
 * navigates anew, so calling it twice in a test starts from a fresh page.
 */
async function writeIntoEmptyPage(page: Page): Promise<void> {
  await open(page, 'blocks=1');
  await page.locator('[data-rich-text-display]').click();
  // The click turns the displayed text into an editor. Keys sent before that has the focus would
  // not reach the text, so this wait has to stand before Control+a.
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await page.keyboard.press('Backspace');
}

test('a new line at the lower edge of the window is in sight at once', async ({ page }) => {
  await writeIntoEmptyPage(page);
  // Forty new lines are meant to be more than the window can show, so the last ones must have
  // scrolled the page.
  for (let line = 0; line < 40; line++) await page.keyboard.press('Enter');
  // A ratio of 1 asks for the whole focused line; one that is cut off by the lower edge fails.
  await expect(page.locator('[contenteditable]:focus')).toBeInViewport({ ratio: 1 });
});

test('a selection of blocks goes on below the window, which scrolls along', async ({ page }) => {
  await open(page, 'blocks=60');
  const first = await page.locator('.block-container').first().boundingBox();
  if (!first) throw new Error('The first line has no box.');
  await page.mouse.move(first.x + 4, first.y + 10);
  await page.mouse.down();
  // The pointer stops five pixels above the lower edge and is then held still, so blocks further
  // down can be reached just by the page scrolling by itself.
  await page.mouse.move(first.x + 4, (page.viewportSize()?.height ?? 0) - 5, { steps: 4 });
  // Has to come before the button is released, because scrolling and selecting go on while it is
  // held. The check repeats until the 60th block is selected too.
  await expect(page.locator('[aria-selected="true"]')).toHaveCount(60);
  await page.mouse.up();
});

test('a click between two lines or just before one writes in the nearest one', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('first line');
  await page.keyboard.press('Enter');
  await page.keyboard.type('second line');
  const second = await page.locator('.block-container').nth(1).boundingBox();
  if (!second) throw new Error('The second line has no box.');
  // Offsets in pixels from the top of the second line: -3 and -2 lie above it and belong to the
  // first line, 1 and 2 to the second. The clicks fall to the right of both short texts, so each
  // word is added at the end of its line.
  for (const [from, word] of [
    [-3, ' one'],
    [-2, ' two'],
    [1, ' three'],
    [2, ' four'],
  ] as const) {
    await page.mouse.click(second.x + second.width / 2, second.y + from);
    await page.keyboard.type(word);
  }
  const text = await page.getByText('first line').boundingBox();
  if (!text) throw new Error('The first line has no box.');
  // Six pixels left of the first letter and at half its height: the caret must go to the start of
  // the line, which "the " then shows.
  await page.mouse.click(text.x - 6, text.y + text.height / 2);
  await page.keyboard.type('the ');
  expect(await blocksOf(page)).toEqual(['paragraph: the first line one two', 'paragraph: second line three four']);
});

test('writing a page: Enter, marks, "/" and a heading, undone and done again', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('First ');
  await page.keyboard.press('Control+b');
  await page.keyboard.type('bold');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/h2');
  const heading = page.getByRole('option', { name: 'Heading 2' });
  // Enter picks the option that is marked, so the filtered list has to be there before the key is
  // pressed.
  await expect(heading).toHaveAttribute('aria-selected', 'true');
  const text = page.locator('.rich-text-editor');
  // The focus stays in the text while the list is open; this attribute is what ties the marked
  // option to it for assistive technology.
  await expect(text).toHaveAttribute('aria-activedescendant', String(await heading.getAttribute('id')));
  await page.keyboard.press('Enter');
  await page.keyboard.type('Title');
  await page.keyboard.press('Enter');
  // Begins like a command but matches none. The text must stay as typed, and the Enter below has
  // to start a new paragraph instead of being swallowed by the empty list.
  await page.keyboard.type('/etc/hosts is no command');
  await expect(page.getByText('No commands found')).toBeVisible();
  await expect(text).not.toHaveAttribute('aria-activedescendant');
  await page.keyboard.press('Enter');
  await expect(page.getByText('No commands found')).toBeHidden();
  await page.keyboard.type('see www.a.example and more');
  const written = [
    ...['paragraph: First bold', 'heading-2: Title', 'paragraph: /etc/hosts is no command'],
    'paragraph: see www.a.example and more',
  ];
  // What is shown and what is saved are compared separately, since either could be right while the
  // other lags behind.
  expect(await blocksOf(page)).toEqual(written);
  expect(await savedTexts(page)).toEqual(written);
  await expect(page.locator('strong')).toHaveText('bold');
  // The address was typed without a scheme; the link has to add one, or the browser would take it
  // for a path on the editor's own site.
  await expect(page.getByRole('link')).toHaveAttribute('href', 'https://www.a.example');

  // Thirty presses are enough to get back to a single block. Just the number of blocks is
  // compared, since the deletions made by writeIntoEmptyPage may be undone as well. As many redo
  // presses must then bring back the whole page.
  for (let step = 0; step < 30; step += 1) await page.keyboard.press('Control+z');
  expect(await blocksOf(page)).toHaveLength(1);
  for (let step = 0; step < 30; step += 1) await page.keyboard.press('Control+Shift+z');
  expect(await blocksOf(page)).toEqual(written);
});

test('a corrected address leads where it says', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('see https://a.example/room/12 now');
  // Four steps left put the caret directly behind "12"; two Backspaces and "34" then change the
  // end of the address. The link's target has to follow the text and not keep the address it was
  // first made from.
  for (let step = 0; step < ' now'.length; step += 1) await page.keyboard.press('ArrowLeft');
  for (const key of ['Backspace', 'Backspace', '3', '4']) await page.keyboard.press(key);
  await expect(page.getByRole('link')).toHaveAttribute('href', 'https://a.example/room/34');
});

test('what other programs write into a text without announcing it is saved', async ({ page }) => {
  await writeIntoEmptyPage(page);
  // Inserts through the document, with no key press before it. Several texts are inserted within
  // one call, so the page gets no chance to draw between them.
  const insert = (...texts: string[]) =>
    page.evaluate((all) => all.forEach((text) => void document.execCommand('insertText', false, text)), texts);
  await insert('Dear Ann');
  await page.keyboard.type(', ');
  await insert('be', ' right\nback');
  await page.keyboard.type('!');
  const written = ['paragraph: Dear Ann, be right\nback!'];
  expect(await blocksOf(page)).toEqual(written);
  expect(await savedTexts(page)).toEqual(written);
  // The first undo takes back "!", the second " right" with the line break and "back". "be" stays,
  // so the two inserts of one call must have remained separate steps.
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  expect(await blocksOf(page)).toEqual(['paragraph: Dear Ann, be']);
  await page.keyboard.press('Control+b');
  await page.keyboard.type(' bold');
  // Selects the five characters of " bold" backwards, so the next insert replaces bold text and
  // has to take over its mark.
  for (let letter = 0; letter < ' bold'.length; letter += 1) await page.keyboard.press('Shift+ArrowLeft');
  await insert(' strong');
  await expect(page.locator('strong')).toHaveText(' strong');
});

test('keys that come faster than the screen is drawn act where the one before left the caret', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('first');
  // Not awaited here on purpose: the keys have to be sent while the page is blocked. Awaiting it
  // would let the 300 milliseconds pass first, and the keys would come at normal speed.
  const hang = page.evaluate(() => {
    const end = performance.now() + 300;
    while (performance.now() < end);
  });
  // Both presses are started without waiting for each other, so they queue up and are handled one
  // right after the other. Enter makes a second block and ArrowLeft must lead from it back to the
  // end of "first", even though the new block has not been drawn.
  await Promise.all([hang, ...['Enter', 'ArrowLeft'].map((key) => page.keyboard.press(key))]);
  // The first callback still runs before a frame is painted; the second one comes a frame later,
  // when the result of the keys has been drawn.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  await page.keyboard.type(' line');
  expect(await blocksOf(page)).toEqual(['paragraph: first line', 'paragraph: ']);
});

test('selected text is formatted by buttons and by keys', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('plain old');
  // Selects "old". The same selection has to survive the click on the button and the keys below,
  // as nothing selects it again.
  await page.keyboard.press('Control+Shift+ArrowLeft');
  const strike = page.getByRole('button', { name: 'Strikethrough' });
  await strike.click();
  await expect(strike).toHaveAttribute('aria-pressed', 'true');
  await page.keyboard.press('Control+e');
  await expect(page.locator('s code')).toHaveText('old');
  // Strikethrough is switched off while the code mark on the same letters has to stay, which shows
  // that the marks are independent.
  await page.keyboard.press('Control+Shift+s');
  await expect(strike).toHaveAttribute('aria-pressed', 'false');
  await expect(page.locator('s')).toHaveCount(0);
  await expect(page.locator('code')).toHaveText('old');
});

test('text selected with the mouse is written over and formatted, wherever the pointer has been', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('one apple\ntwo pears\nthree plums');
  // Finds a word on the page and returns points near its left and right edges at half its height,
  // for the mouse to press on and release at.
  const placeOf = (word: string) =>
    page.evaluate((sought) => {
      // Searches the blocks alone, so that the same word elsewhere on the page is not taken.
      const list = document.querySelector('.block-editor-container') ?? document.body;
      const texts = document.createTreeWalker(list, NodeFilter.SHOW_TEXT);
      // Stops at the first text node that contains the word. If there is none, the walk ends on
      // the last node, indexOf gives -1 and setStart throws, so a misspelt word fails here instead
      // of selecting something else.
      while (texts.nextNode()?.nodeValue?.includes(sought) === false);
      const range = document.createRange();
      const start = texts.currentNode.nodeValue?.indexOf(sought) ?? 0;
      range.setStart(texts.currentNode, start);
      range.setEnd(texts.currentNode, start + sought.length);
      const { left, right, top, height } = range.getBoundingClientRect();
      // One pixel inwards on both sides, so the points lie on the word's own letters and not on
      // its border with the next one.
      return { left: left + 1, right: right - 1, y: top + height / 2 };
    }, word);
  // Drags from one word to another, by way of a third if one is given. With from and to the same
  // word, the pointer leaves the line and comes back, and nothing but that word may be selected in
  // the end.
  const select = async (from: string, to: string, over = to) => {
    // All places are measured before the button goes down, since pressing may redraw the text or
    // bring up the toolbar.
    const [start, between, end] = [await placeOf(from), await placeOf(over), await placeOf(to)];
    await page.mouse.move(start.left, start.y);
    await page.mouse.down();
    await page.mouse.move(between.right, between.y, { steps: 5 });
    await page.mouse.move(end.right, end.y, { steps: 5 });
    await page.mouse.up();
  };
  // In the line that is written in, and in another one.
  for (const [word, neighbor] of [['plums', 'pears'] as const, ['apple', 'pears'] as const]) {
    await select(word, word, neighbor);
    await expect(page.getByRole('toolbar', { name: 'Selected text formatting' })).toBeVisible();
    // Replaces the selected word with its capitals: "three plums" becomes "three PLUMS". Had the
    // detour widened the selection, part of "two pears" would be missing from the list below.
    await page.keyboard.type(word.toUpperCase());
  }
  expect(await blocksOf(page)).toEqual(['paragraph: one APPLE', 'paragraph: two pears', 'paragraph: three PLUMS']);

  // Runs from the middle of the first block to the end of the second, so the selection is "APPLE"
  // and the whole of "two pears".
  await select('APPLE', 'pears');
  const bold = page.getByRole('button', { name: 'Bold' });
  await bold.click();
  await expect(page.locator('.block-container strong')).toHaveText(['APPLE', 'two pears']);
  await expect(bold).toHaveAttribute('aria-pressed', 'true');
  // Takes out both parts and joins what is left: "one " and the emptied second block become one
  // paragraph, while the third stays as it is.
  await page.keyboard.press('Delete');
  expect(await blocksOf(page)).toEqual(['paragraph: one ', 'paragraph: three PLUMS']);
});

test('a new line of code begins beside the border, not on it, after a long one', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/code');
  await page.keyboard.press('Enter');
  // Ten times 30 characters, inserted at once, make a line of 300, which is wider than the code
  // box and forces it to scroll sideways.
  await page.keyboard.insertText('const total = first + second; '.repeat(10));
  const scrolled = () => page.locator('.code-block pre').evaluate(({ scrollLeft }) => scrollLeft);
  await expect.poll(scrolled).toBeGreaterThan(500);
  await page.keyboard.press('Enter');
  await page.keyboard.type('done');
  // Exactly 0 and not just a small number: a box scrolled by a few pixels would still show the
  // caret but hide the space between the border and the text.
  await expect.poll(scrolled).toBe(0);
});

test('a long file is pasted into code, and into the body of a toggle, in one go', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // Lines with a "<", two spaces in a row and braces, such as "if (a < 0) {  b(); }", would come
  // out changed if they were read as markup or had their spaces merged.
  const file = Array.from({ length: 1000 }, (_, line) => `if (a < ${line}) {  b(); }`);
  for (const [name, field] of [
    ['code', 'Code'],
    ['toggle', 'Toggle content'],
  ] as const) {
    await writeIntoEmptyPage(page);
    await page.evaluate((text) => navigator.clipboard.writeText(text), file.join('\r\n'));
    await page.keyboard.type(`/${name}`);
    await page.keyboard.press('Enter');
    // The first Enter picks the command and leaves the caret in the toggle's heading; a second one
    // leads on into its body. A code block has the focus in its field at once.
    if (name === 'toggle') await page.keyboard.press('Enter');
    await expect(page.getByRole('textbox', { name: field, exact: true })).toBeFocused();
    await page.keyboard.type('<>');
    await page.keyboard.press('ArrowLeft');
    await page.keyboard.press('Control+v');
    await page.keyboard.type('end');
    // The clipboard held carriage returns with line feeds; the field is expected to keep just the
    // line feeds.
    const written = `<${file.join('\n')}end>`;
    await expect.poll(() => page.getByRole('textbox', { name: field, exact: true }).innerText()).toBe(written);
  }
});

test('pasted code stands as it was copied, and the caret behind it', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/code');
  await page.keyboard.press('Enter');
  const field = page.getByRole('textbox', { name: 'Code', exact: true });
  // An empty last line is drawn by one more line break or by an element, as the browser likes.
  const shownCode = () =>
    field.evaluate(({ textContent, lastChild }) =>
      textContent && lastChild?.nodeName === 'BR' ? `${textContent}\n` : textContent,
    );
  // Each row gives the text before the caret, the selected text, the text behind it and what is
  // pasted. The rows differ mainly in where line breaks meet the edges of the paste, for there an
  // empty last line is easily lost or doubled.
  for (const [before, selected, after, copied] of [
    ['', '', '', 'function go() {\r\n  run();\r\n}'],
    ['', '', '', 'a\n\nb'],
    ['', '', '', '\n'],
    ['q', '', '', 'x'],
    ['q', '', '', 'a\n\n'],
    ['q\n', '', '', 'x'],
    ['q\n', '', '', '\ta\n\t'],
    ['q\n', '', '\nr', 'a\n'],
    ['', '', '\n\nr', 'a\nb'],
    ['q', 'old\n', 'r', '\n\n'],
    ['q\n', 'old\n', '', 'a\n\u{1F600}'],
  ] as const) {
    // The rows share one field, so each one starts by clearing what the row before has left.
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Delete');
    await page.keyboard.type(before + selected + after);
    // One step left for each character behind the caret, which brings it to the end of the part to
    // be selected. The line after this one then selects that part backwards, so the order of the
    // two loops matters.
    for (const _ of after) await page.keyboard.press('ArrowLeft');
    for (const _ of selected) await page.keyboard.press('Shift+ArrowLeft');
    const old = await shownCode();
    await page.evaluate((code) => navigator.clipboard.writeText(code), copied);
    await page.keyboard.press('Control+v');
    await page.keyboard.type('|');
    // With "q" and a line feed before, "old" and a line feed selected, and "a", a line feed and an
    // emoji pasted, the field must read q, a, emoji, each on its own line, with "|" right behind
    // the emoji.
    const written = `${before}${copied.replaceAll('\r', '')}|${after}`;
    expect(await shownCode()).toBe(written);
    // One undo has to take back the paste together with the marker typed after it and bring back
    // the text that was selected; one redo brings both again.
    await page.keyboard.press('Control+z');
    expect(await shownCode()).toBe(old);
    await page.keyboard.press('Control+y');
    expect(await shownCode()).toBe(written);
  }
  // The last row ends with a redo, so its result is what must have been saved, with the emoji
  // whole.
  expect(await savedTexts(page)).toEqual(['code: q\na\n\u{1F600}|']);
});

test('the caret stands behind the lines that were pasted into a toggle', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/toggle');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  const body = page.getByRole('textbox', { name: 'Toggle content' });
  await expect(body).toBeFocused();
  // Text before the caret, text behind it and what is pasted. For "q", "r" and "one" with a line
  // break the body must read "qone", then "|r" on the next line: the final break counts as a line
  // of its own.
  for (const [before, after, copied] of [
    ['', '', 'one\r\ntwo\r\n'],
    ['q\n', '', '\n\n'],
    ['q', 'r', 'one\n'],
    ['q\n', 'r', '  <a>\n\tb  c'],
  ] as const) {
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Delete');
    await page.keyboard.type(before + after);
    for (const _ of after) await page.keyboard.press('ArrowLeft');
    // innerText gives the lines as they are laid out, so this holds whether the body draws a break
    // as a character or as an element.
    const old = await body.innerText();
    await page.evaluate((text) => navigator.clipboard.writeText(text), copied);
    await page.keyboard.press('Control+v');
    await page.keyboard.type('|');
    const written = `${before}${copied.replaceAll('\r', '')}|${after}`;
    expect(await body.innerText()).toBe(written);
    await page.keyboard.press('Control+z');
    expect(await body.innerText()).toBe(old);
    await page.keyboard.press('Control+y');
    expect(await body.innerText()).toBe(written);
  }
});

test('undo leaves the caret where something was undone, in code and with blocks selected', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('Text');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/code');
  await page.keyboard.press('Enter');
  await page.keyboard.type('one');
  await page.keyboard.press('Enter');
  await page.keyboard.type('two');
  // Takes back "two" along with the line break before it, as "one2" below shows: the caret has to
  // be behind "one" and still inside the code block.
  await page.keyboard.press('Control+z');
  await page.keyboard.type('2');
  expect(await blocksOf(page)).toEqual(['paragraph: Text', 'code: one2']);
  // Nothing follows the code yet.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('below');
  const written = ['paragraph: Text', 'code: one2', 'paragraph: below'];
  expect(await blocksOf(page)).toEqual(written);

  const first = await page.locator('.block-container').first().boundingBox();
  if (!first) throw new Error('The blocks are not on screen.');
  // Starting ten pixels left of the block, the drag selects whole blocks and not text.
  await page.mouse.move(first.x - 10, first.y + 10);
  await page.mouse.down();
  await page.mouse.move(first.x - 10, first.y + 20, { steps: 4 });
  await page.mouse.up();
  await page.getByRole('button', { name: 'Move selected blocks down' }).click();
  // Proves that the move took place; otherwise the undo below could pass without having had
  // anything to undo.
  expect((await blocksOf(page))[1]).toBe('paragraph: Text');
  await page.keyboard.press('Control+z');
  expect(await blocksOf(page)).toEqual(written);
  // The undone move must leave the block selected, as it was before the move, and not put a caret
  // into some text.
  await expect(page.getByText('1 block selected')).toBeVisible();

  await page.locator('[data-rich-text-display]').last().click();
  await page.keyboard.press('Enter');
  await page.keyboard.type('/todo');
  await page.keyboard.press('Enter');
  const box = page.getByRole('checkbox');
  // The click goes to the checkbox and not to the text, and Control+z is pressed right after it,
  // so undo has to work from there too.
  await box.click();
  await expect(box).toBeChecked();
  await page.keyboard.press('Control+z');
  await expect(box).not.toBeChecked();
});

test('what is typed after a redo in the body of a toggle follows the words that came back', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/toggle');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Drinks');
  await page.getByRole('button', { name: 'Expand toggle' }).click();
  const body = page.getByRole('textbox', { name: 'Toggle content' });
  await body.click();
  await page.keyboard.type('Tea');
  // Undo and redo replace the body's text from outside. The caret has to follow: if it stayed at
  // the start, the words typed below would come before "Tea".
  await page.keyboard.press('Control+z');
  await expect(body).toHaveText('');
  await page.keyboard.press('Control+y');
  await expect(body).toHaveText('Tea');
  await page.keyboard.type(' and milk');
  await expect(body).toHaveText('Tea and milk');
  // Matches both the editor and the displayed form, because the heading changes between the two
  // while the test goes on.
  const heading = page.locator('.rich-text-editor, [data-rich-text-display]').first();
  // Goes back over " and milk", "Tea" and "Drinks", from the body into the heading. The three redo
  // steps run the other way, so the focus must end up in the body again.
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Control+z');
  await expect(heading).not.toContainText('Drinks');
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Control+y');
  await expect(body).toBeFocused();
  await page.keyboard.type(', please');
  await expect(body).toHaveText('Tea and milk, please');
  await expect(heading).toHaveText('Drinks');
});

test('copied words keep their marks, in their own text and in another one', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.press('Control+b');
  await page.keyboard.type('bold');
  await page.keyboard.press('Control+b');
  await page.keyboard.type(' and plain');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  // Drops the selection and puts the caret at the end; without it, "; " would overwrite the copied
  // words.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('; ');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+v');
  expect(await blocksOf(page)).toEqual(['paragraph: bold and plain; bold and plain', 'paragraph: bold and plain']);
  // One bold word from typing and one from each paste. "; " and " and plain" must not have become
  // bold.
  await expect(page.locator('strong')).toHaveText(['bold', 'bold', 'bold']);
});

test('an address that is pasted over a word links it, and not what is typed next', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.type('read this');
  await page.keyboard.press('Control+Shift+ArrowLeft');
  await page.evaluate(() => navigator.clipboard.writeText('https://a.example'));
  // The address does not replace the selected word but becomes its link. " now", typed at the
  // link's end, has to stay outside it.
  await page.keyboard.press('Control+v');
  await page.keyboard.type(' now');
  await expect(page.getByRole('link')).toHaveText('this');
  await page.keyboard.press('Control+Shift+ArrowLeft');
  // The opposite case: an ordinary word is pasted over "now" and replaces it, and the link next to
  // it is left alone.
  await page.evaluate(() => navigator.clipboard.writeText('later'));
  await page.keyboard.press('Control+v');
  await expect(page.getByRole('link')).toHaveText('this');
  expect(await blocksOf(page)).toEqual(['paragraph: read this later']);
});

test('words that were selected by dragging over them are changed by the next key', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('one two');
  await page.keyboard.press('Enter');
  // Matches the line that is not being written in. After the Enter above that is the first one,
  // while the editor is in the empty second line.
  const text = page.locator('[data-rich-text-display]');
  const dragOverFirstWord = async () => {
    const box = await text.boundingBox();
    if (!box) throw new Error('The text is not on screen.');
    await page.mouse.move(box.x, box.y + 10);
    await page.mouse.down();
    // 28 pixels reach across "one" but not as far as "two" at the size the text is drawn, so a
    // change of the font size would need another number.
    await page.mouse.move(box.x + 28, box.y + 10, { steps: 4 });
    await page.mouse.up();
  };
  await dragOverFirstWord();
  await page.keyboard.press('Control+b');
  await expect(page.locator('strong')).toHaveText('one');
  // By now the first line is the editor, so this locator means the second one. Clicking there
  // makes the first a displayed text again, and the second drag starts from the same state as the
  // first.
  await text.click();
  await dragOverFirstWord();
  await page.keyboard.type('1');
  expect(await blocksOf(page)).toEqual(['paragraph: 1 two', 'paragraph: ']);
});

test('text is selected over several blocks, cut, pasted as blocks and written over', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.type('first');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/todo');
  await page.keyboard.press('Enter');
  await page.keyboard.type('second');
  await page.keyboard.press('Enter');
  await page.keyboard.type('third');
  const written = ['paragraph: first', 'to_do: second', 'paragraph: third'];
  /** Behind the first letter of a block. */
  const placeIn = (index: number) =>
    page
      .locator('.block-container')
      .nth(index)
      .evaluate((block): [number, number] => {
        const text = block.querySelector('.rich-text-editor, [data-rich-text-display]') ?? block;
        const letter = document.createRange();
        const node = document.createTreeWalker(text, NodeFilter.SHOW_TEXT).nextNode() ?? text;
        letter.setStart(node, 0);
        letter.setEnd(node, 1);
        const { right, top, height } = letter.getBoundingClientRect();
        return [right, top + height / 2];
      });
  const selectText = async (from: number, to: number) => {
    // Measured just before use, since starting to write in a block, or cutting text, may shift the
    // lines.
    await page.mouse.move(...(await placeIn(from)));
    await page.mouse.down();
    await page.mouse.move(...(await placeIn(to)), { steps: 5 });
    await page.mouse.up();
  };

  // From the text that is being written in, and then from one that is not.
  for (const [from, to] of [[2, 0] as const, [0, 2] as const]) {
    await selectText(from, to);
    await page.keyboard.press('Control+x');
    // "f" of the first block and "hird" of the third are joined. The selection runs from behind
    // one first letter to behind another, in both directions with the same result.
    expect(await blocksOf(page)).toEqual(['paragraph: fhird']);
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('irst\nsecond\nt');
    // Pasting the cut text at the place it came from must give three blocks again, the middle one
    // still a to-do, although the plain text on the clipboard says nothing of that.
    await page.keyboard.press('Control+v');
    await expect.poll(() => blocksOf(page)).toEqual(written);
  }
  // What replaces it is one step with its removal.
  for (const [write, text] of [
    [() => page.keyboard.type('and s'), 'fand second'],
    [() => page.keyboard.press('Control+v'), 'first'],
  ] as const) {
    // Covers "irst" and the "s" of "second". Typing "and s" gives "f" + "and s" + "econd". Pasting
    // brings back "irst" from the cut above, so the first block reads "first" again.
    await selectText(0, 1);
    await write();
    await expect.poll(async () => (await blocksOf(page))[0]).toBe(`paragraph: ${text}`);
    await page.keyboard.press('Control+z');
    expect(await blocksOf(page)).toEqual(written);
    // A press on selected text would drag that.
    await page.keyboard.press('ArrowLeft');
  }

  // Splits at one or more line breaks, because the number of breaks the browser puts between two
  // blocks is of no interest here.
  const selected = () => page.evaluate(() => String(document.getSelection()).split(/\n+/));
  await selectText(0, 2);
  const bold = page.locator('.block-container strong');
  await page.keyboard.press('Control+b');
  await expect(bold).toHaveText(['irst', 'second', 't']);
  await page.keyboard.press('Control+b');
  await expect(bold).toHaveCount(0);
  // Bold was switched on and off, which makes two steps: one undo shows the three bold parts
  // again, the next removes them, and a redo brings them back. The selection must stay the same
  // throughout.
  for (const [key, count] of [
    ['Control+z', 3],
    ['Control+z', 0],
    ['Control+Shift+z', 3],
  ] as const) {
    await page.keyboard.press(key);
    await expect(bold).toHaveCount(count);
    expect(await selected()).toEqual(['irst', 'second', 't']);
  }
  await page.keyboard.press('Control+a');
  expect((await selected()).filter(Boolean)).toEqual(['first', 'second', 'third']);
  // Without a selection, Control+a still has to take the page's text and not depend on a line
  // being written in.
  await page.evaluate(() => document.getSelection()?.removeAllRanges());
  await page.keyboard.press('Control+a');
  expect((await selected()).filter(Boolean)).toEqual(['first', 'second', 'third']);
  // Keys that go to a button elsewhere change no text, even if some is selected.
  await page.evaluate(() => document.body.appendChild(document.createElement('button')).focus());
  await page.keyboard.press('Enter');
  expect(await blocksOf(page)).toEqual(written);

  // Shift leads from line to line too, with the arrows and with a click.
  await page.mouse.click(...(await placeIn(0)));
  // The caret starts behind the "f". Two presses lead to the third line, and the last one, with no
  // line below, extends the selection to its end.
  for (let press = 0; press < 3; press++) await page.keyboard.press('Shift+ArrowDown');
  expect(await selected()).toEqual(['irst', 'second', 'third']);
  // Collapses the selection to its start, behind "f"; the "-" marks the spot.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('-');
  expect((await blocksOf(page))[0]).toBe('paragraph: f-irst');
  await page.keyboard.down('Shift');
  // A click with Shift held extends from the caret behind "-" to behind the "t" of the third line.
  // Shift has to be released afterwards, or it would change the keys that follow.
  await page.mouse.click(...(await placeIn(2)));
  await page.keyboard.up('Shift');
  expect(await selected()).toEqual(['irst', 'second', 't']);
  await page.keyboard.press('Delete');
  expect(await blocksOf(page)).toEqual(['paragraph: f-hird']);
  // From an empty line, whose editor shows a hint.
  for (const key of ['End', 'Enter', 'Shift+ArrowUp', 'Delete']) await page.keyboard.press(key);
  // In the new empty line the caret is at column 0, so Shift+ArrowUp reaches the start of "f-hird"
  // and Delete takes both lines, leaving a single empty one.
  expect(await blocksOf(page)).toEqual(['paragraph: ']);
});

test('Tab indents a list item, and code while it is written, but leads past code otherwise', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/ul');
  await page.keyboard.press('Enter');
  await page.keyboard.type('item');
  // The caret is at the start of the item when Tab is pressed. The indentation must not show up as
  // text, and typing has to go on at the same place.
  for (const key of ['Home', 'Tab']) await page.keyboard.press(key);
  await page.keyboard.type('first ');
  expect(await blocksOf(page)).toEqual(['bulleted-list: first item']);

  await writeIntoEmptyPage(page);
  await page.keyboard.type('/code');
  for (const key of ['Enter', 'a', 'Tab', 'b', 'Escape']) await page.keyboard.press(key);
  const code = page.getByRole('textbox', { name: 'Code', exact: true });
  // After Escape, Tab moves the focus again instead of indenting. It passes the stops before the
  // field, reaches the code with the fourth press and has to leave it with the fifth.
  for (let step = 0; step < 4; step += 1) await page.keyboard.press('Tab');
  await expect(code).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(code).not.toBeFocused();
  await expect(code).toHaveText('a  b');
});

test('with blocks selected, letters change nothing, and an arrow leads back into a text', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('one\ntwo');
  for (const key of ['Escape', 'Control+a', 'Shift+W', 'x', 'Enter']) await page.keyboard.press(key);
  await expect(page.getByText('2 blocks selected')).toBeVisible();
  expect(await blocksOf(page)).toEqual(['paragraph: one', 'paragraph: two']);
  // ArrowUp goes from the selected blocks into the text of "one"; End and Backspace then remove
  // its last letter, which shows that the caret is really there.
  for (const key of ['ArrowUp', 'End', 'Backspace']) await page.keyboard.press(key);
  expect(await blocksOf(page)).toEqual(['paragraph: on', 'paragraph: two']);
  // After Escape, words go on in the text that was left.
  for (const key of ['Escape', 'Shift+W', 'Space', 'x']) await page.keyboard.press(key);
  // The letters go in behind "on", where Backspace had left the caret. Further up, Control+a
  // followed the Escape, and there the same kind of keys changed nothing.
  expect(await blocksOf(page)).toEqual(['paragraph: onW x', 'paragraph: two']);
});

test('Control and A take the line and then the page, whose list items Tab indents in one step', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/bullet');
  await page.keyboard.press('Enter');
  await page.keyboard.type('one\ntwo');
  const selected = () => page.evaluate(() => String(document.getSelection()).split(/\n+/).filter(Boolean));
  // The left edge of each displayed text. A line open in the editor is not counted, so this gives
  // two numbers once the whole page is selected.
  const indents = () =>
    page
      .locator('.block-container [data-rich-text-display]')
      .evaluateAll((texts) => texts.map((text) => text.getBoundingClientRect().left));
  await page.keyboard.press('Control+a');
  expect(await selected()).toEqual(['two']);
  await page.keyboard.press('Control+a');
  expect(await selected()).toEqual(['one', 'two']);

  const [start = 0] = await indents();
  await page.keyboard.press('Tab');
  await expect.poll(async () => (await indents())[0]).toBeGreaterThan(start);
  const [indented] = await indents();
  // Both items must have moved by the same amount; if the second were placed under the first, it
  // would be further in.
  expect(await indents()).toEqual([indented, indented]);
  // One undo has to bring back both items, so the Tab over the selection must be a single step.
  await page.keyboard.press('Control+z');
  await expect.poll(indents).toEqual([start, start]);
  await page.keyboard.press('Control+y');
  await expect.poll(indents).toEqual([indented, indented]);
  await page.keyboard.press('Shift+Tab');
  await expect.poll(indents).toEqual([start, start]);
  // The whole page is still selected after all the indenting, so the word replaces both items and
  // one of them remains.
  await page.keyboard.type('new');
  expect(await blocksOf(page)).toEqual(['bulleted-list: new']);
});

test('what stands at the edges of a page is selected, cut and pasted with it', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  for (const text of ['/divider', 'line', '/toggle', 'Tog', 'inner words']) {
    await page.keyboard.type(text);
    // Enter picks a command, starts a new line or, behind "Tog", leads into the toggle's body.
    // After the last text it would add an empty line to the body.
    if (text !== 'inner words') await page.keyboard.press('Enter');
  }
  const line = page.locator('[data-rich-text-display]', { hasText: 'line' });
  const written = ['divider: ', 'paragraph: line', 'toggle: Tog'];
  // Two ways to take the page from its middle line: Control+a twice, or a selection that already
  // reaches up to the divider and is then widened by Control+a. A divider has no text, so a
  // selection made of text alone would miss it.
  for (const select of [
    ['Control+a', 'Control+a'],
    ['Home', 'Shift+ArrowUp', 'Shift+ArrowUp', 'Control+a'],
  ]) {
    await line.click();
    for (const key of [...select, 'Control+x']) await page.keyboard.press(key);
    expect(await blocksOf(page)).toEqual(['paragraph: ']);
    await page.keyboard.press('Control+v');
    await expect.poll(() => blocksOf(page)).toEqual(written);
    // blocksOf reports a toggle's heading alone, so the body has to be checked by itself.
    await expect(page.locator('.toggle-body')).toHaveText('inner words');
  }
  await line.click();
  // Goes down from "line" across the toggle at the end of the page. Delete must take the toggle
  // with its body, spare the divider above, and leave an empty line to write in.
  for (const key of ['Home', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Delete']) {
    await page.keyboard.press(key);
  }
  expect(await blocksOf(page)).toEqual(['divider: ', 'paragraph: ']);
  await page.keyboard.press('Control+z');
  expect(await blocksOf(page)).toEqual(written);
  await expect(page.locator('.toggle-body')).toHaveText('inner words');
});

test('letters typed on a text that only has the focus go into it', async ({ page }) => {
  await open(page, 'blocks=3');
  await page.locator('[data-rich-text-display]').first().click();
  const [first] = await blocksOf(page);
  // In a text, Tab moves nothing away.
  await page.keyboard.press('Tab');
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.press('Escape');
  // Tabs on until a displayed text has the focus. That is the state under test: a focused text
  // with no editor open and no caret placed by a click.
  while (!(await page.evaluate(() => document.activeElement?.matches('[data-rich-text-display]')))) {
    await page.keyboard.press('Tab');
  }
  // The letters must open the editor and go in at the end of the text, with the first one not lost
  // in the change.
  await page.keyboard.type('and more');
  expect((await blocksOf(page))[0]).toBe(`${first}and more`);
  // What was written in goes with the undone step: the caret stays nearby.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+z');
  await page.keyboard.type('!');
  expect((await blocksOf(page))[0]).toBe(`${first}and more!`);
});

test('the buttons beside a block are reached by keyboard, and lead back to it', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('/todo');
  await page.keyboard.press('Enter');
  await page.keyboard.type('task');
  const block = page.locator('.block-container');
  const actions = block.getByRole('button', { name: 'Open block actions' });
  await page.keyboard.press('Escape');
  await page.keyboard.press('Tab');
  await expect(block.getByRole('button', { name: 'Add block' })).toBeFocused();
  // A pointer that lies elsewhere takes no buttons away.
  await page.mouse.move(600, 500);
  await page.keyboard.press('Tab');
  await expect(actions).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('menuitem', { name: 'Insert above' })).toBeFocused();
  // Leads out one level at a time: the first Escape closes the menu and returns to its button, the
  // second goes from the button to the block.
  for (const leftTo of [actions, block]) {
    await page.keyboard.press('Escape');
    await expect(leftTo).toBeFocused();
  }
  // Both keys open the menu for the block that has the focus. After duplicating, the copy has it,
  // so the second row turns the copy into a heading and the original stays a to-do.
  for (const [key, item] of [
    ['Shift+F10', 'Duplicate block'],
    ['ContextMenu', 'Turn into Heading 3'],
  ] as const) {
    await page.keyboard.press(key);
    await page.getByRole('menuitem', { name: item }).press('Enter');
    await expect(page.locator('.rich-text-editor')).toBeFocused();
    await page.keyboard.press('Escape');
  }
  expect(await blocksOf(page)).toEqual(['to_do: task', 'heading-3: task']);

  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Escape');
  // Passes the two buttons beside the block and then reaches the checkbox, so that can be used
  // without a mouse too.
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Tab');
  await expect(page.getByRole('checkbox')).toBeFocused();
});

test('the caret stays where a key has put it, however late the text is drawn', async ({ page }) => {
  // As on a busy machine: whatever is left for later comes much later.
  await page.addInitScript(() => {
    const { postMessage } = MessagePort.prototype;
    // Installed before the page's own scripts run, so it has to come before writeIntoEmptyPage,
    // which loads the page. Work passed on through a message port is now about 60 milliseconds
    // late.
    MessagePort.prototype.postMessage = function (message: unknown) {
      setTimeout(() => postMessage.call(this, message), 60);
    };
  });
  await writeIntoEmptyPage(page);
  await page.keyboard.type('text');
  // Ten rounds with pauses of 0 to 56 milliseconds after Home and 0 to 80 after End, so the late
  // drawing falls before, between and after the keys.
  for (let pause = 0; pause < 80; pause += 8) {
    await page.keyboard.press('Home');
    await page.waitForTimeout(pause % 60);
    await page.keyboard.press('End');
    await page.waitForTimeout((pause * 2) % 90);
    await page.keyboard.type('x');
    // Longer than the added delay, so one round's late work does not run into the next.
    await page.waitForTimeout(150);
  }
  // Every "x" has to be behind "text". If late drawing put the caret back to where Home had left
  // it, one would appear further to the front.
  await expect.poll(() => blocksOf(page)).toEqual([`paragraph: text${'x'.repeat(10)}`]);
});

test('selected text at the edge of a line is left by a move over words, and not typed over', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('words');
  // Shift+Home selects "words" with the moving end at the start, where no word is left to jump
  // over. Control+ArrowLeft must still drop the selection, or "a" would replace the word. The
  // second half does the same at the other end.
  for (const key of ['Shift+Home', 'Control+ArrowLeft', 'a', 'Shift+End', 'Control+ArrowRight', 'z']) {
    await page.keyboard.press(key);
  }
  expect(await blocksOf(page)).toEqual(['paragraph: awordsz']);
});

test('the caret crosses blocks and keeps its column', async ({ page }) => {
  await open(page);
  await page.locator('#block-block-1 [data-rich-text-display]').click({ position: { x: 200, y: 8 } });
  // The caret's horizontal place in the window, or -1 if the page has no selection.
  const caretX = () =>
    page.evaluate(() => {
      const box = getSelection()?.getRangeAt(0).getBoundingClientRect();
      return box ? box.left : -1;
    });
  const start = await caretX();
  for (const [key, block] of [
    ['ArrowUp', 'block-0'],
    ['ArrowDown', 'block-1'],
  ] as const) {
    await page.keyboard.press(key);
    await expect(page.locator(`#block-${block} .rich-text-editor`)).toBeFocused();
    // The two lines have different letters, so the caret can rarely land on the same pixel; up to
    // about a letter's width of difference is accepted.
    expect(Math.abs((await caretX()) - start)).toBeLessThan(16);
  }
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('!');
  // ArrowLeft from the start of a block leads to the end of the one above, so "!" comes right
  // behind its full stop.
  await expect(page.locator('#block-block-0')).toContainText('.!');
});

test('the arrow keys stop on every line of a long text, also in a toggle and from the start of a line', async ({
  page,
}) => {
  // A narrow window makes the long texts wrap, and wrapped lines are what the arrow keys could
  // skip.
  await page.setViewportSize({ width: 700, height: 760 });
  await writeIntoEmptyPage(page);
  const long = 'one two three four five six seven eight nine ten '.repeat(4).trim();
  for (const text of ['Head', long, '/toggle', 'Plans', long]) {
    await page.keyboard.insertText(text);
    await page.keyboard.press('Enter');
  }
  const body = page.getByRole('textbox', { name: 'Toggle content' });
  await page.keyboard.type('last');
  // Counts the lines a text takes up on screen by the different heights at which its pieces begin.
  // Rounding keeps fractions of a pixel from counting a line twice. It runs inside the page, so it
  // can use nothing from the test around it.
  const countLines = (element: Element) => {
    const tops = new Set<number>();
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    for (let text = texts.nextNode(); text; text = texts.nextNode()) {
      const range = document.createRange();
      range.selectNode(text);
      for (const { top } of range.getClientRects()) tops.add(Math.round(top));
    }
    return tops.size;
  };
  const lines =
    (await body.evaluate(countLines)) + (await page.locator('.rich-text-display').nth(1).evaluate(countLines));
  expect(lines).toBeGreaterThan(6);
  // Leads out of the body to a line below the toggle, so that the body's last line, too, has to be
  // reached by a press and counts like the others.
  await page.keyboard.press('ArrowDown');
  let presses = 0;
  // The limit of 40 ends the loop if the caret gets stuck somewhere; the comparison below then
  // fails.
  for (; presses < 40 && !(await page.locator('.rich-text-editor', { hasText: 'Head' }).isVisible()); presses += 1) {
    // At the start of a wrapped line the caret is at the same place in the text as the end of the
    // line above, which makes it easy for ArrowUp to skip a line or stand still.
    await page.keyboard.press('Home');
    await page.keyboard.press('ArrowUp');
  }
  // The toggle's heading and the line above all come on top.
  expect(presses).toBe(lines + 2);
});

test.describe('without key names', () => {
  // Sends text straight to the browser's input without a key event, so the editor learns of it
  // through the edit alone.
  const insert = (client: CDPSession, text: string) => client.send('Input.insertText', { text });
  /** A key event with key code 229, as virtual keyboards send it, and the edit that follows. */
  const unnamed = async (client: CDPSession, command: string) => {
    const key = { key: 'Unidentified', windowsVirtualKeyCode: 229, code: '' };
    // The command makes the browser carry out the edit itself along with the key event, although
    // the event does not say which key it was.
    await client.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, commands: [command] });
    await client.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  };
  const phone =
    'Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Mobile Safari/537.36';

  for (const [name, userAgent] of [
    ['a desktop browser', undefined],
    ['a phone', phone],
  ] as const) {
    // The user agent, window size and touch belong to a browser context, so the test makes its own
    // instead of using the page Playwright hands out, and has to close it at the end.
    test(`blocks are split and joined in ${name}`, async ({ browser }) => {
      const context = await browser.newContext({ userAgent, viewport: { width: 380, height: 760 }, hasTouch: true });
      const page = await context.newPage();
      const errors: string[] = [];
      // Registered before the page loads, so errors during the start are collected too.
      page.on('pageerror', (error) => errors.push(error.message));
      await writeIntoEmptyPage(page);
      const client = await context.newCDPSession(page);
      await insert(client, 'one');
      // Waits for the text before sending the next event, as raw events do not wait for the page
      // to have dealt with the one before.
      await expect(page.locator('.rich-text-editor')).toHaveText('one');
      await unnamed(client, 'insertNewline');
      await expect(page.locator('.block-container')).toHaveCount(2);
      await insert(client, 'two');
      await expect(page.locator('.rich-text-editor')).toHaveText('two');
      await unnamed(client, 'moveToBeginningOfDocument');
      // At the start of "two" this joins it to the block above. The "+" that follows lands between
      // "one" and "two" if the caret stayed at the seam.
      await unnamed(client, 'deleteBackward');
      await expect(page.locator('.rich-text-editor')).toHaveText('onetwo');
      await insert(client, '+');
      await expect.poll(() => blocksOf(page)).toEqual(['paragraph: one+two']);
      expect(await savedTexts(page)).toEqual(['paragraph: one+two']);
      expect(errors).toEqual([]);
      await context.close();
    });
  }
});

test('an input method composes text, also at the start and between other words', async ({ page, context }) => {
  await writeIntoEmptyPage(page);
  const client = await context.newCDPSession(page);
  // Each step replaces the unfinished text of the one before, as an input method does; the final
  // insert ends the composition with the last step's text.
  const compose = async (...steps: string[]) => {
    for (const text of steps) {
      await client.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    }
    await client.send('Input.insertText', { text: steps.at(-1) ?? '' });
  };
  await compose('に', 'にほ', 'にほん', '日本');
  await expect(page.locator('.rich-text-editor')).toHaveText('日本');
  await page.keyboard.type(' a');
  await page.keyboard.press('ArrowLeft');
  await compose('ご', '語');
  await page.keyboard.press('Enter');
  await compose('한', '한글');
  // The second word was composed in front of "a", Enter split the line there, and the third was
  // composed at the start of the new line, before the "a" that had moved down.
  const written = ['paragraph: 日本 語', 'paragraph: 한글a'];
  await expect.poll(() => blocksOf(page)).toEqual(written);
  expect(await savedTexts(page)).toEqual(written);
});

test('a line in another direction is written and left from its own side', async ({ page }) => {
  await writeIntoEmptyPage(page);
  await page.keyboard.type('שלום');
  const editor = page.locator('.rich-text-editor');
  // The direction has to come from the letters themselves, since nothing else in the test sets it.
  expect(await editor.evaluate((element) => getComputedStyle(element).direction)).toBe('rtl');
  await page.keyboard.press('Enter');
  await page.keyboard.type('after');
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('!');
  // ArrowLeft at the start of "after" leads to the end of the line above. That end is on its left
  // side on screen, yet "!" must come last in the text.
  expect(await blocksOf(page)).toEqual(['paragraph: שלום!', 'paragraph: after']);
  // At the end of this line, "left" leads on.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('?');
  // In a line written from right to left, ArrowLeft goes forward, so from its end it leads down to
  // the start of "after", where "?" appears.
  expect(await blocksOf(page)).toEqual(['paragraph: שלום!', 'paragraph: ?after']);
});

test('a screen reader hears what each part is', async ({ page }) => {
  // The empty query opens the page with its default content, which the headings, to-dos and toggle
  // looked for below belong to.
  await open(page, '');
  await expect(page.getByRole('heading', { name: 'Walking the north ridge', level: 2 })).toBeVisible();
  await expect(page.getByRole('checkbox', { name: 'Toggle to-do state' }).first()).toBeChecked();
  await expect(page.getByRole('button', { name: 'Collapse toggle' })).toHaveAttribute('aria-expanded', 'true');
  await page.locator('[data-block-type="heading-2"] [data-rich-text-display]').click();
  await expect(page.getByRole('textbox', { name: 'Heading 2' })).toBeFocused();
  await page.keyboard.press('ArrowDown');
  await expect(page.getByRole('textbox', { name: 'To-do' })).toBeFocused();
  // The path is relative to the directory the tests are started from, which therefore has to be
  // the one that holds node_modules.
  await page.addScriptTag({ path: 'node_modules/axe-core/axe.min.js' });
  const found = await page.evaluate(async () => {
    const { axe } = window as unknown as { axe: { run: (where: string) => Promise<{ violations: AxeFinding[] }> } };
    const { violations } = await axe.run('.notion-page-wrapper');
    // Keeps the rule's name and the first element it found, so a failed comparison with the empty
    // list says what is wrong and where.
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  });
  expect(found).toEqual([]);
});

/**
 * Just the parts of an axe result that end up in the test's message.
 */
interface AxeFinding {
  id: string;
  nodes: Array<{ html: string }>;
}

test('pastes become blocks, copied blocks stay blocks, and nothing in them runs', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  // Sends a made-up paste event to the focused element, which allows plain text and markup to be
  // given together. With empty markup the event carries plain text alone.
  const paste = (plain: string, html: string) =>
    page.evaluate(
      ([text, markup]) => {
        const data = new DataTransfer();
        data.setData('text/plain', text);
        if (markup) data.setData('text/html', markup);
        const event = new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true });
        document.activeElement?.dispatchEvent(event);
      },
      [plain, html] as const,
    );
  await page.keyboard.type('AZ');
  await page.keyboard.press('ArrowLeft');
  await paste('one\ntwo\nthree', '<p>one</p><ul><li>two<img src=x onerror="window.hacked=1"></li></ul><p>three</p>');
  // The caret stood between "A" and "Z", so the first pasted block continues the text before it
  // and the last one takes the text behind it.
  await expect.poll(() => blocksOf(page)).toEqual(['paragraph: Aone', 'bulleted-list: two', 'paragraph: threeZ']);
  await page.keyboard.type('|');
  await expect(page.locator('.rich-text-editor')).toHaveText('three|Z');

  const first = page.locator('.block-container').first();
  const last = page.locator('.block-container').nth(1);
  const [from, to] = [await first.boundingBox(), await last.boundingBox()];
  if (!from || !to) throw new Error('The blocks are not on screen.');
  await page.mouse.move(from.x + 4, from.y + 10);
  await page.mouse.down();
  await page.mouse.move(from.x + 6, from.y + 20);
  // Moving from the first block into the second turns the drag into a selection of whole blocks,
  // which the notice checked below confirms.
  await page.mouse.move(to.x + 6, to.y + 10);
  await page.mouse.up();
  await expect(page.getByText('2 blocks selected')).toBeVisible();
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Escape');
  await page.locator('.block-container').last().locator('[data-rich-text-display]').click();
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+v');
  // The copied list item must come back as a list item. The empty line made by Enter is used up by
  // the paste and does not remain as a block of its own.
  await expect
    .poll(() => blocksOf(page))
    .toEqual(['paragraph: Aone', 'bulleted-list: two', 'paragraph: three|Z', 'paragraph: Aone', 'bulleted-list: two']);
  // The pasted image cannot load and carries a handler that would set this mark. The check stands
  // at the end, so the steps in between leave time for the handler to have run.
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false);
});

test('the caret stands behind the last pasted line, however deep in a list it lies', async ({ page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await writeIntoEmptyPage(page);
  await page.keyboard.type('Z');
  await page.keyboard.press('ArrowLeft');
  await page.evaluate(() => navigator.clipboard.writeText('1. a\n   - b\n     c'));
  await page.keyboard.press('Control+v');
  await page.keyboard.type('|');
  // "c" is the second line of a nested item, and still the last line pasted; the marker and the
  // old "Z" have to follow it there and not at the top level of the list.
  await expect(page.locator('.rich-text-editor')).toHaveText('c|Z');
});

test('a block is moved by its handle, by hand and by keyboard', async ({ page }) => {
  await open(page);
  // The numbers in the blocks' ids stay with them when they move, so the list shows where each
  // original block is now.
  const order = () =>
    page
      .locator('.block-container')
      .evaluateAll((blocks) => blocks.map((block) => block.id.replace('block-block-', '')));
  // The pointer goes over the block first, since its buttons are looked for and measured next.
  await page.locator('#block-block-4').hover();
  const handle = page.locator('#block-block-4').getByRole('button', { name: 'Open block actions' });
  const [grip, target] = [await handle.boundingBox(), await page.locator('#block-block-1').boundingBox()];
  if (!grip || !target) throw new Error('The blocks are not on screen.');
  await page.mouse.move(grip.x + 8, grip.y + 8);
  await page.mouse.down();
  await page.mouse.move(grip.x + 8, grip.y - 20);
  // Lets go near the upper edge of block 1, so block 4 has to come before it and not behind it.
  await page.mouse.move(target.x + 60, target.y + 4, { steps: 4 });
  await page.mouse.up();
  expect(await order()).toEqual(['0', '4', '1', '2', '3', '5']);

  await page.locator('#block-block-4').hover();
  await handle.focus();
  // Space picks the block up, each ArrowDown moves it by one place, and Space puts it down: from
  // behind 0 it passes 1 and 2 and ends in front of 3.
  for (const key of ['Space', 'ArrowDown', 'ArrowDown', 'Space']) await page.keyboard.press(key);
  expect(await order()).toEqual(['0', '1', '2', '4', '3', '5']);
  // Two undo presses for two moves: the keyboard move over two places has to count as one step.
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  expect(await order()).toEqual(['0', '1', '2', '3', '4', '5']);

  await page.locator('#block-block-2').hover();
  // The same handle that starts a drag must open the menu when it is clicked without being moved.
  await page.locator('#block-block-2').getByRole('button', { name: 'Open block actions' }).click();
  await page.getByRole('menuitem', { name: 'Turn into Heading 3' }).click();
  await expect(page.locator('#block-block-2')).toHaveAttribute('data-block-type', 'heading-3');
});
