/*
 * Types into real browser windows and then asks the server what it has stored. Pages and tables
 * are prepared through the API of a person, whose requests do not pass through the routes of a
 * window, so they still work while that window is cut off. Routes that hold, abort or half
 * complete a request, a lost connection or a closing window then disturb the saving. The stored
 * state is read back as blocks, joined lines or rows, so text that merely shows on screen does not
 * count as saved. Since windows save in their own time, results are polled, or read once after
 * waitUntilSaved where everything must have settled.
 */
import type { Locator, Page, Route } from '@playwright/test';
import { extractTextFromRichText } from '../src/database/engine/values/text';
import { asRecord } from '../src/shared/json';
import { mergePageChildrenIntoContent } from '../src/shared/pageRecords';
import type { EditorBlock, PageRecord } from '../src/shared/records';
import { runsToText } from '../src/shared/textRuns';
import { extractTitle } from '../src/shared/titles';
import { expect, type Person, signIn, signInWithForm, test } from './fixtures';
import { asksBeforeLeaving, cellOf, createPage, createTable, storedRows, waitUntilSaved } from './testData';

/* Moments in which an edit could get lost, or land where it was not meant. */

const open = (page: Page, id: string) => page.goto(`/files/editor/${id}`);

/**
 * Child records are merged into the content before it is parsed, so blocks that are stored on
 * their own are seen too. A page without content gives an empty list.
 */
async function storedBlocks(person: Person, id: string): Promise<EditorBlock[]> {
  const loaded = await person.api<PageRecord>(`/v1/pages/${id}?include=children`);
  return JSON.parse(mergePageChildrenIntoContent(loaded, loaded.children).content ?? '[]');
}
/**
 * Joins the text of the blocks with slashes, so one comparison covers words, number and order. A
 * block without text leaves an empty piece, as in 'a /  / b'.
 */
const storedLines = async (person: Person, id: string) =>
  (await storedBlocks(person, id)).map(({ children }) => runsToText(children)).join(' / ');

/**
 * The line is found by its whole text, so it must be unique on the page. A line break in the text
 * is typed as Enter, and an empty text only places the caret. The method returns once the keys are
 * typed, not once they are saved.
 */
async function typeAfter(page: Page, line: string, text: string): Promise<void> {
  await page.getByText(line, { exact: true }).click();
  await page.keyboard.press('End');
  await page.keyboard.type(text);
}

test('a reload in mid-typing stores the whole edit or none of it', async ({ page, person }) => {
  const id = await createPage(person, 'Letter', ['first']);
  await open(page, id);
  await typeAfter(page, 'first', '\nbase');
  await waitUntilSaved(page);
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.type(' one two three\nnew line');
  await expect(page.getByText('base one two three')).toBeVisible();
  // Only the first write gets through before the window is gone.
  let writes = 0;
  await page.route(/\/(api|rest)\/v1\/(pages|blocks)/, (route) => {
    // Reads are let through uncounted. The first write passes and later ones are aborted, so an
    // edit that is spread over two writes would be stored in half.
    if (route.request().method() !== 'GET') writes += 1;
    return writes > 1 ? route.abort() : route.continue();
  });
  // The question about leaving stays open for 300 ms, during which the page can still send what it
  // has.
  page.on('dialog', (dialog) => setTimeout(() => void dialog.accept(), 300));
  await page.reload();
  // Either outcome is fine, depending on how far the write got. A result such as 'first / base one
  // two three', without the new line, is half an edit and fails.
  expect(['first / base', 'first / base one two three / new line']).toContain(await storedLines(person, id));
});

test('what was typed since the running save began is stored when the window closes', async ({ page, person }) => {
  // The handler is set once, outside the loop, since a second one would try to answer a dialog
  // that is already answered.
  page.on('dialog', (dialog) => setTimeout(() => void dialog.accept(), 300));
  // In the first round the running save never reaches the server. In the second it is carried out
  // there, but the window does not hear of it, so its next save builds on an outdated state.
  for (const hasArrived of [false, true]) {
    const id = await createPage(person, 'Letter', ['first']);
    await open(page, id);
    let isSaving = false;
    await page.route(`**/api/v1/pages/${id}*`, async (route) => {
      // Requests without a body, such as reads, have no post data and pass. Only the first request
      // that carries the draft is caught, and later ones go through.
      if (isSaving || !route.request().postData()?.includes('draft')) return route.continue();
      if (hasArrived) await route.fetch();
      // Its answer does not come.
      isSaving = true;
    });
    await typeAfter(page, 'first', ' draft');
    // The further words must be typed while the save is under way, or they would simply travel
    // with it.
    await expect.poll(() => isSaving).toBe(true);
    await page.keyboard.type(' and more');
    await page.goto('about:blank');
    await expect.poll(() => storedLines(person, id)).toBe('first draft and more');
  }
});

test('a value that waits for another one of its row is stored when the window closes', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  await open(page, id);
  let isSaving = false;
  // The first write of a row is neither passed on nor answered, so the server never sees it and
  // the window waits for it without end.
  await page.route('**/api/v1/database-rows', (route) => {
    if (isSaving) return route.continue();
    // It stays on its way.
    isSaving = true;
  });
  await cellOf(page, rowIds[0], 'note').getByRole('textbox').click();
  await page.keyboard.type('Milk');
  await page.keyboard.press('Enter');
  // The second value is entered only once the first is on its way, so that it has to queue behind
  // it.
  await expect.poll(() => isSaving).toBe(true);
  await cellOf(page, rowIds[0], 'amount').click();
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('42');
  await page.keyboard.press('Enter');
  page.on('dialog', (dialog) => setTimeout(() => void dialog.accept(), 300));
  await page.goto('about:blank');
  const stored = async () => (await storedRows(person, id))[0]?.properties;
  // The held request never arrived, so the closing window must send the note once more together
  // with the amount.
  await expect.poll(stored).toMatchObject({ note: 'Milk', amount: 42 });
});

test('a new page that is closed a moment later keeps what was typed', async ({ page, person }) => {
  // On a slow line, the properties of its database are not there yet.
  await page.route(/database[-_]schema/, () => {});
  await page.goto('/dashboard');
  await page.getByRole('button', { name: 'Add a page' }).first().click();
  await page.waitForURL(/\/files\/editor\//);
  // The id is taken from the address, as the page was made by the button and not by a helper that
  // returns it.
  const id = page.url().split('/').at(-1) ?? '';
  await page.getByLabel('Page title').waitFor();
  // Nothing can be read any more, as there is no time for an answer.
  await page.route(/\/api\/v1\/pages\/.*include=children/, (route) => route.abort());
  // Nothing is clicked first: the title must have the focus by itself, and the line break must
  // lead from it into the body.
  await page.keyboard.type('Recipe\ntwo eggs');
  page.on('dialog', (dialog) => setTimeout(() => void dialog.accept(), 300));
  await page.goto('about:blank');
  const storedTitle = async () => (await person.api<PageRecord>(`/v1/pages/${id}`)).title;
  // Title and text are polled as a pair, so the test passes only when both are there at the same
  // time.
  await expect.poll(async () => [await storedTitle(), await storedLines(person, id)]).toEqual(['Recipe', 'two eggs']);
});

test('a page that is still being created keeps what is typed for it when the window is hidden, and closed there', async ({
  page,
  person,
}) => {
  // The list also takes in rows of databases, so a page that ended up as a row would be found as
  // well.
  const list = () => person.api<PageRecord[]>('/v1/pages?includeDatabaseRowsInGlobalList=true');
  const listNames = async () => (await list()).map(extractTitle);
  // Looks the page up by name and picks the texts out of its content alone, without the merge that
  // storedLines does. It suits texts without quotation marks, as the pattern ends at the first
  // one.
  const textOf = async (name: string) => {
    const { id } = (await list()).find((made) => extractTitle(made) === name) ?? {};
    const { content } = await person.api<PageRecord>(`/v1/pages/${id}`);
    return [...String(content).matchAll(/"text":"([^"]*)"/g)].map(([, text]) => text);
  };
  let requests = 0;
  const held: Route[] = [];
  await page.route('**/api/v1/pages', (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    requests += 1;
    // The first request of a page is still on its way when the window is hidden.
    return requests % 2 === 1 ? void held.push(route) : route.continue();
  });
  const startPage = async (name: string, line: string) => {
    await page.getByRole('button', { name: 'Add a page' }).first().click();
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
    await page.keyboard.type(line);
    // The wanted number is worked out once, when this line is reached. With 0 or 1 requests
    // counted it is 1, with 2 or 3 it is 2, so it is right whether or not the creating request has
    // already left.
    await expect.poll(() => held.length).toBe(Math.ceil((requests + 1) / 2));
    await page.evaluate(() => {
      // The window is not really hidden, so the state is replaced and the event sent by hand. The
      // property must be configurable, because the second call defines it again.
      Object.defineProperty(document, 'visibilityState', { get: () => 'hidden', configurable: true });
      document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
    });
  };
  await page.goto('/dashboard');
  await startPage('Trip', 'Pack warm');
  // The page has to appear through the second request while the first is still held.
  await expect.poll(listNames).toContain('Trip');
  expect(await textOf('Trip')).toEqual(['Pack warm']);
  await page.keyboard.type(' shoes');
  // The first request now reaches the server late, after the page exists and more was typed. It
  // must neither make a second page nor set the text back.
  await held[0]?.continue();
  await expect(page.getByLabel('Page title')).toHaveValue('Trip');
  await waitUntilSaved(page);
  await expect.poll(() => textOf('Trip')).toEqual(['Pack warm shoes']);

  await startPage('Milk', 'Two bottles');
  // Each of the two pages takes two requests. Closing before the fourth has left would test
  // nothing but an unsent page.
  await expect.poll(() => requests).toBe(4);
  await page.close();
  await expect.poll(listNames).toContain('Milk');
  expect(await textOf('Milk')).toEqual(['Two bottles']);
  // Filtering by name leaves out pages that the account may have from elsewhere. A creation that
  // was carried out twice would give three names.
  expect((await listNames()).filter((name) => /^(Trip|Milk|New Page|Untitled)/.test(name))).toHaveLength(2);
});

test('what was undone after a save whose answer got lost does not come back', async ({ page, person }) => {
  const id = await createPage(person, 'Letter', ['first']);
  await open(page, id);
  let isStored = false;
  await page.route(`**/api/v1/pages/${id}*`, async (route) => {
    // Until the draft is stored, requests that do not carry it pass untouched. Afterwards each one
    // is aborted, so the window cannot learn what the server has.
    if (!isStored && !route.request().postData()?.includes('draft')) return route.continue();
    // The request is carried out, but its answer is dropped. If the server did not accept it, the
    // flag stays false and the next attempt gets the same treatment.
    if (!isStored) isStored = (await route.fetch()).ok();
    return route.abort();
  });
  await typeAfter(page, 'first', '');
  // The words come in as one input rather than letter by letter, so that a single undo takes them
  // back whole.
  await page.keyboard.insertText(' draft');
  await expect.poll(() => isStored).toBe(true);
  await page.keyboard.press('ControlOrMeta+z');
  await expect(page.getByText('first draft')).toBeHidden();
  // Handlers that are still running are waited for, so none of them touches a route after it was
  // removed.
  await page.unrouteAll({ behavior: 'wait' });
  // The server holds 'first draft' at this point. It gets back to 'first' only if the window sends
  // the undone state, although that equals the last state it knew to be saved.
  await expect.poll(() => storedLines(person, id), { timeout: 20_000 }).toBe('first');
  await expect(page.getByText('first', { exact: true })).toBeVisible();
});

test('words from another window stay in a line where one is being composed', async ({ page, person, context }) => {
  const id = await createPage(person, 'Letter', ['Dear Ada', 'Yours']);
  await open(page, id);
  await typeAfter(page, 'Dear Ada', '');
  // The keyboard of the test library cannot leave a word in composition, so the browser is driven
  // through its debugging protocol.
  const client = await context.newCDPSession(page);
  // The composition stays open from here until the text is inserted, and the other window's change
  // arrives in between.
  await client.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  const texts = ['My dear Ada', 'Yours, Ben'];
  // The blocks keep their ids and get new texts only, so the change reads as an edit of the same
  // lines and not as a replacement.
  const blocks = (await storedBlocks(person, id)).map((block, at) => ({ ...block, children: [{ text: texts[at] }] }));
  await person.api(`/v1/pages/${id}`, { content: JSON.stringify(blocks) }, 'PUT');
  // The second line proves that the change has arrived. What happens to the first, where the word
  // is being composed, shows only in the end.
  await expect(page.getByText('Yours, Ben')).toBeVisible();
  await client.send('Input.insertText', { text: '日本' });
  await page.keyboard.type('!');
  // The final word takes the place of the one being composed, and it stands behind 'My dear Ada',
  // although it was begun behind 'Dear Ada'.
  await expect.poll(() => storedLines(person, id)).toBe('My dear Ada日本! / Yours, Ben');
});

test('short texts that were typed offline get the words that another window has written there', async ({
  page,
  person,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1, { properties: { description: 'For us' } });
  const rowId = rowIds[0] ?? '';
  await person.api('/v1/database-rows', { changes: { [rowId]: { note: 'Milk' } } }, 'PATCH');
  await open(page, id);
  await expect(cellOf(page, rowId, 'note')).toHaveText('Milk');
  // Only this window is cut off. The changes further down go through the API of the person and
  // still reach the server.
  await page.route(/\/(api|rest)\/v1\//, (route) => route.abort());
  const append = async (field: Locator) => {
    await field.click();
    await page.keyboard.press('End');
    await page.keyboard.type(' and you');
    // Tab leaves the field, which confirms the edit.
    await page.keyboard.press('Tab');
  };
  // The second round edits a text whose first edit is still unsaved, so both must be kept as
  // changes against what the server last had.
  for (const _time of [1, 2]) {
    await append(page.getByRole('textbox', { name: 'Page title' }));
    // The pattern fits 'For us' as well as 'For us and you', so the same locator serves both
    // rounds.
    await append(page.getByRole('button', { name: /^For us/ }));
    await append(cellOf(page, rowId, 'note'));
  }

  await person.api(`/v1/pages/${id}`, { title: 'Our Tasks', properties: { description: 'Only For us' } }, 'PUT');
  await person.api('/v1/database-rows', { changes: { [rowId]: { note: 'Oat Milk' } } }, 'PATCH');
  await page.unrouteAll({ behavior: 'wait' });
  await waitUntilSaved(page);
  const { title, properties } = await person.api<PageRecord>(`/v1/pages/${id}`);
  const note = (await storedRows(person, id))[0]?.properties.note;
  // Both sides started from 'Tasks': the window added ' and you' twice at the end, the other put
  // 'Our ' in front. The result holds both changes, and the added words appear exactly twice.
  expect([title, properties.description, note]).toEqual([
    'Our Tasks and you and you',
    'Only For us and you and you',
    'Oat Milk and you and you',
  ]);
  // The window itself must take over the merged texts too, or its next edit would start from an
  // outdated one.
  await expect(page.getByRole('textbox', { name: 'Page title' })).toHaveValue('Our Tasks and you and you');
  await expect(cellOf(page, rowId, 'note')).toHaveText('Oat Milk and you and you');
});

test('what two windows choose or upload in one cell stays, also when one was offline', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  const options = ['Base', 'One', 'Two'].map((name) => ({ id: `option_${name.toLowerCase()}`, name, color: 'gray' }));
  // The id of each property is also its name, which is why the buttons below are found by 'tags
  // property'.
  for (const [property_id, property_type, property_config] of [
    ['tags', 'multi_select', { options }],
    ['photos', 'files', {}],
  ]) {
    const property = { property_id, property_name: property_id, property_type, property_config, property_position: 9 };
    await person.api('/database-schema/', { database_id: id, ...property });
  }
  await person.api('/v1/database-rows', { changes: { [rowIds[0] ?? '']: { tags: [options[0]] } } }, 'PATCH');
  const windows = [page, await context.newPage()];
  for (const window of windows) await open(window, id);
  const tags = (window: Page) => cellOf(window, rowIds[0], 'tags').getByRole('button', { name: /^tags property/ });
  // Both windows must show the same starting value, so that each choice is an addition to 'Base'
  // and not to an empty cell.
  for (const window of windows) await expect(tags(window)).toHaveAccessibleName('tags property: Base');
  const choose = async (window: Page, name: string) => {
    await tags(window).click();
    await window.getByRole('option', { name }).click();
  };

  // The route belongs to the first window alone, so the second one goes on saving.
  await page.route(/\/(api|rest)\/v1\//, (route) => route.abort());
  for (const [index, window] of windows.entries()) await choose(window, ['One', 'Two'][index] ?? '');
  // The choice of the second window is stored before the first one gets its connection back, so
  // the first then meets a value it did not know.
  await waitUntilSaved(windows[1] ?? page);
  await page.unrouteAll({ behavior: 'wait' });
  // A cell that was written as a whole would lose one of the two. Both windows must end with all
  // three options in the same order, although 'Two' reached the server before 'One'.
  for (const window of windows) await expect(tags(window)).toHaveAccessibleName('tags property: Base, One, Two');

  const upload = (window: Page, index: number) => {
    const file = { name: `${index}.txt`, mimeType: 'text/plain', buffer: Buffer.from('Seat 12') };
    return cellOf(window, rowIds[0], 'photos').locator('input[type=file]').setInputFiles(file);
  };
  // Both uploads run at the same time, so neither window knows the other's file when it writes the
  // cell.
  await Promise.all(windows.map(upload));
  for (const window of windows)
    await expect(cellOf(window, rowIds[0], 'photos').getByRole('button', { name: /^Open .* full screen/ })).toHaveCount(
      2,
    );
});

test('a caret that is moving stays where it is put while another window writes in its line', async ({
  page,
  person,
}) => {
  const id = await createPage(person, 'Letter', ['Dear Ada, how are you?']);
  await open(page, id);
  await typeAfter(page, 'Dear Ada, how are you?', '');
  // As an arrow key that is held down, which the browser carries out.
  await page.evaluate(() => {
    // The value of -1 marks the first round, in which no place has been set yet and there is
    // nothing to compare.
    let place = -1;
    window.setInterval(() => {
      const selection = document.getSelection();
      const text = document.querySelector('.rich-text-editor [data-slate-string]')?.firstChild;
      if (!selection || !text) return;
      // A caret that is not where the last round left it was moved by something else. The mark
      // stays on the body, so even a jump of 20 ms is noticed at the end.
      if (place >= 0 && selection.focusOffset !== place) document.body.dataset.jumps = 'yes';
      // The places run from 0 to 19 and start again. The original line has 22 characters and the
      // other window only adds behind them, so each place stays valid and none should shift.
      place = (place + 1) % 20;
      selection.collapse(text, place);
    }, 20);
  });
  const blocks = await storedBlocks(person, id);
  for (const end of [' I am', ' I am well', ' I am well.', ' I am well. Yours', ' I am well. Yours, Ben']) {
    const text = `Dear Ada, how are you?${end}`;
    const content = JSON.stringify(blocks.map((block) => ({ ...block, children: [{ text }] })));
    await person.api(`/v1/pages/${id}`, { content }, 'PUT');
    // Each change must be on screen before the next is sent, so that the line is redrawn five
    // times under the moving caret.
    await expect(page.getByText(text, { exact: true })).toBeVisible();
  }
  await expect(page.locator('body')).not.toHaveAttribute('data-jumps');
});

test('saving resumes within five seconds of the server coming back', async ({ page, person, server }) => {
  const id = await createPage(person, 'Letter', ['Dear Ada']);
  // The clock has to be replaced before the page opens, so that the timers of the page are set on
  // it.
  await page.clock.install();
  await open(page, id);
  await page.getByText('Dear Ada').click();
  await server.restart(async () => {
    await page.keyboard.type('!');
    // Nine steps of 5 seconds make 45 seconds for the page but about one in reality. A jump fires
    // a due timer only once, hence the many steps, and the short real pauses let requests fail
    // before the next one.
    for (let step = 0; step < 9; step += 1) {
      await page.clock.fastForward(5000);
      await page.waitForTimeout(100);
    }
    await expect(page.getByText('Error saving')).toBeVisible();
  });
  // The limit is the promise being tested: a pause between attempts that had grown with each
  // failure would run past it.
  await expect(page.getByText('Error saving')).toBeHidden({ timeout: 5000 });
  expect(await storedLines(person, id)).toContain('!');
});

// The two scripts are lost a different number of times, so the second case also needs repeated
// attempts after a failed one.
for (const [script, times] of [
  ['index', 1],
  ['shell', 3],
] as const) {
  test(`a window opens its page although a proxy loses requests for its script "${script}"`, async ({
    page,
    person,
  }) => {
    const id = await createPage(person, 'Letter', ['Dear Ada']);
    let lost = 0;
    const lose = (route: Route) => {
      lost += 1;
      return route.fulfill({ status: 502 });
    };
    // After the given number of losses the route is used up, and the next request gets the real
    // script.
    await page.route(`**/assets/${script}-*.js`, lose, { times });
    await open(page, id);
    await expect(page.getByText('Dear Ada')).toBeVisible({ timeout: 30_000 });
    // Without this count the test would also pass if the pattern fitted no script and nothing had
    // been lost.
    expect(lost).toBe(times);
  });
}

test('text typed in a page that the server no longer has gets a new page', async ({ page, person }) => {
  const id = await createPage(person, 'Letter', ['Dear Ada']);
  // As after a restore, nothing tells the window that the page is gone.
  await page.routeWebSocket(/realtime/, () => {});
  // With the live connection mute and this way closed too, the window finds out about the missing
  // page only when it tries to save.
  await page.route('**/api/platform/realtime*', (route) => route.abort());
  await open(page, id);
  await page.getByText('Dear Ada').click();
  // The deletion is permanent, so the page does not go to the trash, from where it could be
  // restored.
  await person.api(`/v1/pages/${id}?permanent=true`, undefined, 'DELETE');
  await typeAfter(page, 'Dear Ada', ', hello\nYours');
  await expect(page.getByRole('alert').filter({ hasText: 'A page that you edited no longer exists' })).toBeVisible();
  await page.getByRole('button', { name: 'Save as a new page' }).click();
  // The address changes once the new page is open, and only then can its id be read from there.
  await expect(page).not.toHaveURL(new RegExp(id));
  // The new page must hold the line that was there before as well as the words typed after the
  // deletion.
  expect(await storedLines(person, page.url().split('/').at(-1) ?? '')).toBe('Dear Ada, hello / Yours');
  await expect(page.getByRole('alert')).toBeHidden();
  // With the text stored in the new page, nothing may be left that counts as unsaved.
  expect(await asksBeforeLeaving(page)).toBe(false);
});

test('a page that the server no longer has can be saved as a new one wherever it still shows', async ({
  page,
  person,
}) => {
  const id = await createPage(person, 'Letter', ['Dear Ada']);
  await open(page, id);
  await expect(page.getByText('Dear Ada')).toBeVisible();
  await person.api(`/v1/pages/${id}?permanent=true`, undefined, 'DELETE');
  const save = page.getByRole('button', { name: 'Save as a new page' });
  // Nothing was edited here, so the offer has to come from the deletion itself and not from a
  // failed save.
  await save.click();
  await expect(page).not.toHaveURL(new RegExp(id));
  expect(await storedLines(person, page.url().split('/').at(-1) ?? '')).toBe('Dear Ada');

  // Going back leads to the address of the deleted page. The server has no text for it any more,
  // yet the window must still show it and offer to save it.
  await page.goBack();
  await expect(save).toBeVisible();
  await expect(page.getByText('Dear Ada')).toBeVisible();
});

test('a description that is being typed is saved when the page is left by going back', async ({ page, person }) => {
  const id = await createPage(person, 'Letter', ['Dear Ada']);
  // The page is opened through a link inside the app, so going back leaves it without loading the
  // window anew.
  await page.getByRole('link', { name: 'Letter' }).first().click();
  await page.getByRole('button', { name: 'Add description' }).click();
  await page.keyboard.type('For Sunday');
  // The field is still open and nothing has confirmed the text, so leaving must do that.
  await page.goBack();
  await expect
    .poll(async () => (await person.api<PageRecord>(`/v1/pages/${id}`)).properties.description)
    .toBe('For Sunday');
});

test('pages in the trash say so, take no edits and are offered nowhere', async ({ page, person }) => {
  const top = await createPage(person, 'Garden', ['Beds']);
  const middle = await createPage(person, 'Roses', ['Red'], { parent_id: top });
  const below = await createPage(person, 'Thorns', ['Sharp'], { parent_id: middle });
  // This page has no title of its own, only one among its properties, and must still be found by
  // that name. Its first letters are those of 'Thorns', so a search for 'Thor' fits both.
  await createPage(person, '', [], {
    title: undefined,
    properties: { title: [{ text: { content: 'Thorough notes' } }] },
  });
  await open(page, middle);
  const row = page.getByRole('complementary').locator(`a[href$="${middle}"]`).first();
  await row.hover();
  await row.locator('..').getByRole('button', { name: 'Page actions' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('button', { name: /Move to trash/i }).click();
  // The open page was the one deleted, so the window moves on to its parent.
  await expect(page).toHaveURL(new RegExp(top));

  await typeAfter(page, 'Beds', ' @Thor');
  await expect(page.getByRole('option', { name: /Thorough notes/ })).toBeVisible();
  // The other suggestion is already visible, so a list that is still loading cannot pass for one
  // without the deleted page. 'Thorns' was not deleted itself but lies below a page that was.
  await expect(page.getByRole('option', { name: /Thorns/ })).toHaveCount(0);
  await page.keyboard.press('Escape');
  await waitUntilSaved(page);

  await open(page, below);
  await expect(page.getByText('This page is in the trash')).toBeVisible();
  // The keys are typed as usual and must have no effect.
  await typeAfter(page, 'Sharp', 'er');
  await expect(page.getByText('Sharp', { exact: true })).toBeVisible();
  await page.getByRole('button', { name: 'Restore' }).click();
  await expect(page.getByText('This page is in the trash')).toBeHidden();
  await typeAfter(page, 'Sharp', 'est');
  // The text is 'Sharpest' and not 'Sharperest', so the letters refused before were not kept for
  // later either.
  await expect.poll(() => storedLines(person, below)).toBe('Sharpest');

  // The deletion comes from outside and at the top of the tree, and the open page far below must
  // notice it without being loaded again.
  await person.api(`/v1/pages/${top}`, undefined, 'DELETE');
  await expect(page.getByText('This page is in the trash')).toBeVisible();
});

test('text in an open or failed cell is guarded, stays readable and is sent later', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 2);
  await open(page, id);
  const note = cellOf(page, rowIds[0], 'note');
  await note.getByRole('textbox').click();
  await page.keyboard.type('one');
  // The cell is open and nothing has been confirmed, yet leaving would already lose the word.
  expect(await asksBeforeLeaving(page)).toBe(true);
  // With Shift, Enter breaks the line inside the cell; without it, Enter ends the editing.
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('two');
  await context.setOffline(true);
  await page.keyboard.press('Enter');
  await expect(note).toHaveClass(/is-save-failed/);
  // A save that failed leaves the field with both lines in it, so the text can be read and
  // changed.
  await expect(note.getByRole('textbox')).toHaveValue('one\ntwo');
  expect(await asksBeforeLeaving(page)).toBe(true);
  await context.setOffline(false);
  await waitUntilSaved(page);
  // The text was not entered again, so it was sent by itself once the connection was back. The
  // second row stays empty, which shows that Enter put nothing there.
  expect((await storedRows(person, id)).map(({ properties }) => properties.note)).toEqual(['one\ntwo', undefined]);
});

test('what stands in an open field is stored when the window closes, and Escape still discards it if it stays', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  const rowId = rowIds[0] ?? '';
  await person.api('/v1/database-rows', { changes: { [rowId]: { note: 'Milk' } } }, 'PATCH');
  // The four values come in a fixed order, note, amount, date and description, and the expected
  // lists below rely on it.
  const stored = async () => {
    const { note, amount, due } = (await storedRows(person, id))[0]?.properties ?? {};
    const { description } = (await person.api<PageRecord>(`/v1/pages/${id}`)).properties;
    return [note, amount, asRecord(due).start, description];
  };
  const typeAndClose = async (window: Page, field: Locator, text: string, isSure: boolean) => {
    await field.click();
    await window.keyboard.press('ControlOrMeta+a');
    await window.keyboard.type(text);
    // Only the next dialog is answered, since later calls may need the other answer.
    window.once('dialog', (dialog) => void (isSure ? dialog.accept() : dialog.dismiss()));
    // The wait begins before the closing does, so the event cannot be missed. A window whose
    // question is accepted closes, while one that stays gives only the dialog to wait for.
    const answer = isSure ? window.waitForEvent('close') : window.waitForEvent('dialog');
    // Without this option the window would close without asking, and the page would have no chance
    // to react. The call itself does not wait for the closing.
    await window.close({ runBeforeUnload: true });
    await answer;
  };
  // Gives a function rather than a field, because the windows are made only inside the loop below.
  const fieldIn = (property: string) => (window: Page) =>
    cellOf(window, rowId, property)
      .getByRole(property === 'note' ? 'textbox' : 'button')
      .first();
  const describe = (window: Page) =>
    window.getByRole('region', { name: 'Database' }).getByRole('button', { name: /^(Add description|For us)/ });

  // Each field gets a window of its own that is closed with the field open, so no later click can
  // have confirmed the value.
  for (const [field, text] of [
    [fieldIn('note'), 'Oats'],
    [fieldIn('amount'), '42'],
    [fieldIn('due'), '2027-5-6'],
    [describe, 'For us'],
  ] as const) {
    const window = await context.newPage();
    await open(window, id);
    await typeAndClose(window, field(window), text, true);
  }
  // The typed texts are stored in their proper form: '42' as a number and '2027-5-6' as
  // '2027-05-06'.
  const expected = ['Oats', 42, '2027-05-06', 'For us'];
  await expect.poll(stored).toEqual(expected);

  await open(page, id);
  // Here the question is declined and the window stays. The third entry is what the server must
  // hold at that moment: one value replaced and the other three as before.
  for (const [field, text, changed] of [
    [fieldIn('note'), 'Salt', ['Salt', ...expected.slice(1)]],
    [describe, 'For all', [...expected.slice(0, 3), 'For all']],
    // It is a date on the way only.
    [fieldIn('due'), '2027-07-088', expected],
  ] as const) {
    await typeAndClose(page, field(page), text, false);
    await expect.poll(stored).toEqual(changed);
    // What was stored for the sake of closing must be taken back, on the server as well, because
    // the field was never confirmed.
    await page.keyboard.press('Escape');
    await waitUntilSaved(page);
    await expect.poll(stored).toEqual(expected);
  }
});

test('the last words of a window that closes stand beside what others have just written', async ({
  person,
  context,
}) => {
  const id = await createPage(person, 'Plan', ['first', 'second']);
  const window = await context.newPage();
  await open(window, id);
  // There is no wait for the save, so these words may still be on their way when the other change
  // is written.
  await typeAfter(window, 'first', ' of mine');
  const blocks = await storedBlocks(person, id);
  // Replaces the second block in a copy of the list and leaves the first as it was just read,
  // possibly without the new words. The closing window must then add its own line without bringing
  // 'second' back.
  const content = blocks.with(1, {
    ...blocks[1],
    id: blocks[1]?.id ?? '',
    type: 'paragraph',
    children: [{ text: 'theirs' }],
  });
  await person.api(`/v1/pages/${id}`, { content }, 'PUT');
  window.once('dialog', (dialog) => void dialog.accept());
  await window.close({ runBeforeUnload: true });
  await expect.poll(() => storedLines(person, id)).toBe('first of mine / theirs');
});

test('keys lead through a long table without changing or adding anything', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 102);
  await open(page, id);
  const amount = (index: number) => cellOf(page, rowIds[index], 'amount');
  await amount(4).getByRole('button').first().click();
  // The text '1-2' is not taken as a number, and Enter leaves the keys at this row. The next arrow
  // thus leads to the row with index 5, which gets 40, and another one to index 6.
  await page.keyboard.type('1-2\n');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('40');
  await page.keyboard.press('ArrowDown');
  await expect(amount(6).getByRole('button').first()).toBeFocused();
  // The end of the table has to come into view before cells that far down can be used.
  await page.locator('.notion-db-new-row').scrollIntoViewIfNeeded();
  await amount(99).getByRole('button').first().click();
  // The step goes from the 100th row to the 101st, deep in the table, and must land on a cell and
  // not on a button that adds a row.
  await page.keyboard.press('ArrowDown');
  await expect(amount(100).getByRole('button').first()).toBeFocused();
  await page.keyboard.press('Escape');
  await waitUntilSaved(page);
  const rows = await storedRows(person, id);
  expect(rows).toHaveLength(102);
  // The amounts began as 5, 6 and 7. The refused text left the 5 alone, and only the middle one
  // was changed.
  expect(rows.slice(4, 7).map(({ properties }) => properties.amount)).toEqual([5, 40, 7]);

  const short = await createTable(person, 'Short', 2);
  await open(page, short.id);
  await cellOf(page, short.rowIds[0], 'title').locator('.title-cell-name').focus();
  const isInTable = () => page.evaluate(() => document.activeElement?.closest('tbody') != null);
  // Tab must lead out of the table in the end. The limit of 60 keeps a focus that is caught inside
  // from running the loop forever.
  for (let presses = 0; presses < 60 && (await isInTable()); presses += 1) await page.keyboard.press('Tab');
  expect(await isInTable()).toBe(false);
  // Passing the last cell with Tab must not add a row.
  expect(await storedRows(person, short.id)).toHaveLength(2);
});

test('undo and redo go past a database that was added to the page', async ({ page, person }) => {
  await open(page, await createPage(person, 'Plan', ['Above']));
  await typeAfter(page, 'Above', '\n/inline');
  // The suggestion has to be there before Enter is pressed, or Enter would only break the line.
  await page
    .getByRole('option', { name: /Database/ })
    .first()
    .waitFor();
  await page.keyboard.press('Enter');
  const database = page.locator('[data-block-type="database"]');
  await expect(database.getByRole('textbox', { name: 'Database name' })).toBeFocused();
  // The focus is in the name field of the new database, not in the text, and undo must still reach
  // the history of the page.
  await page.keyboard.press('Control+z');
  await expect(database).toHaveCount(0);
  await page.keyboard.press('Control+Shift+z');
  // After redo the block itself has the focus rather than its name field, so the next undo starts
  // from another place than the first.
  await expect(database).toBeFocused();
  await page.keyboard.press('Control+z');
  await expect(database).toHaveCount(0);
});

test('Enter in the title leads below a database that begins the page, not into its rows', async ({ page, person }) => {
  const id = await createPage(person, 'Trip', []);
  const table = await createTable(person, 'Tasks', 1, { parent_id: id });
  // The page holds nothing but the database, so there is no line yet that the Enter in the title
  // could lead to.
  const content = JSON.stringify([{ id: table.id, type: 'database', children: [{ text: '' }] }]);
  await person.api(`/v1/pages/${id}`, { content }, 'PUT');
  await open(page, id);
  // The cells must be there before Enter is pressed, as they are what could wrongly take the
  // focus.
  await page.getByRole('textbox', { name: 'Note on Row 1' }).waitFor();
  await page.getByLabel('Page title').first().click();
  await page.keyboard.press('End');
  await page.keyboard.type(' plan');
  await page.keyboard.press('Enter');
  // The pauses between the keys give a focus that moves late the chance to carry letters off to
  // another place.
  await page.keyboard.type('Notes', { delay: 50 });
  // The locator must fit exactly one element, so a second paragraph would fail here just as
  // missing letters would.
  await expect(page.locator('[data-block-type="paragraph"]')).toHaveText('Notes');
  await expect(page.getByTitle('Page name')).toHaveText('Trip plan');
});

test('an inline database is duplicated whole, and moves with cut and paste', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const [from, to] = [await createPage(person, 'From', ['Above']), await createPage(person, 'To', ['Here'])];
  const { id } = await createTable(person, 'Tasks', 2, { parent_id: from });
  await open(page, from);
  const blockAction = async (name: RegExp) => {
    const block = page.locator(`#block-${id}`);
    // The button for the block actions belongs to the block under the pointer, so the pointer has
    // to be there first.
    await block.getByRole('button', { name: /Edit database name/ }).hover();
    await page.locator(`[data-block-id="${id}"]`).getByRole('button', { name: 'Open block actions' }).first().click();
    await page.getByRole('menuitem', { name }).click();
  };
  await blockAction(/^Duplicate/);
  await expect(page.getByText('Row 2', { exact: true })).toHaveCount(2);
  await waitUntilSaved(page);
  // The blocks are the line at 0, the original at 1 and its copy at 2. The copy must belong to the
  // same page as the original.
  const copyId = (await storedBlocks(person, from))[2]?.id ?? '';
  expect(await person.api(`/v1/pages/${copyId}`)).toMatchObject({ parent_id: from });

  const [start, end] = [await page.getByText('Above').boundingBox(), await page.locator(`#block-${id}`).boundingBox()];
  if (!start || !end) throw new Error('The blocks are not on screen.');
  // The drag starts at the height of the first line but at the left edge of the database, and ends
  // 20 pixels below its top. It thus touches both blocks without beginning in the text.
  await page.mouse.move(end.x + 4, start.y + 10);
  await page.mouse.down();
  await page.mouse.move(end.x + 8, end.y + 20, { steps: 4 });
  await page.mouse.up();
  await expect(page.getByText('2 blocks selected')).toBeVisible();
  await page.keyboard.press('Control+x');
  await expect(page.getByText('Database moved to trash')).toBeVisible();
  await page.getByRole('link', { name: 'To', exact: true }).first().click();
  await typeAfter(page, 'Here', '\n');
  await page.keyboard.press('Control+v');
  await expect(page.getByText('Row 2', { exact: true })).toHaveCount(1);
  // It is the same id as before the cut, so the paste took the database out of the trash and gave
  // it a new parent instead of making a copy.
  await expect.poll(() => person.api(`/v1/pages/${id}`)).toMatchObject({ parent_id: to, in_trash: false });

  await page.getByRole('button', { name: 'More options' }).first().click();
  await page.getByRole('menuitem', { name: 'Duplicate' }).click();
  await expect(page.getByLabel('Page title')).toHaveValue('To copy');
  // This edits a row in the duplicated page. If that page still showed the original database, the
  // text would turn up in the rows read below.
  await page.getByRole('textbox', { name: 'Note on Row 1' }).fill('only in the copy');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await waitUntilSaved(page);
  expect(JSON.stringify(await storedRows(person, id))).not.toContain('only in the copy');
});

test('a database inside columns is copied and moved with them', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const [from, to] = [await createPage(person, 'From', []), await createPage(person, 'To', ['Here'])];
  const { id } = await createTable(person, 'Tasks', 2, { parent_id: from });
  // A ready object passed as a child is kept as it is. That is how the database keeps its own id
  // inside the column, while the blocks around it get new ones.
  const block = (type: string, ...children: unknown[]) => ({ id: crypto.randomUUID(), type, children });
  const columns = block('column_list', block('column', { id, type: 'database' }), block('column', block('paragraph')));
  const content = JSON.stringify([
    block('paragraph', { text: 'Above' }),
    columns,
    block('paragraph', { text: 'Below' }),
  ]);
  await person.api(`/v1/pages/${from}`, { content }, 'PUT');
  const rowNames = page.getByText('Row 2', { exact: true });
  const carry = async (keys: string) => {
    await open(page, from);
    // The rows must have loaded before the blocks are taken. In the second call this also shows
    // that copying has left the source complete.
    await expect(rowNames).toHaveCount(1);
    await page.getByText('Above').click();
    for (const key of ['Control+a', 'Control+a', keys]) await page.keyboard.press(key);
    await page.getByRole('link', { name: 'To', exact: true }).first().click();
    await typeAfter(page, 'Here', '\n');
    await page.keyboard.press('Control+v');
  };
  await carry('Control+c');
  await expect(rowNames).toHaveCount(1);
  await waitUntilSaved(page);
  const [copy] = await person.api<PageRecord[]>(`/v1/pages?parent_id=${to}`);
  // The copy is a database of its own with its own two rows, not a second view of the original.
  expect(copy?.id).not.toBe(id);
  expect(await storedRows(person, copy?.id ?? '')).toHaveLength(2);

  await carry('Control+x');
  // One of them is the copy from before, the other the original that has now been moved.
  await expect(rowNames).toHaveCount(2);
  await expect.poll(() => person.api(`/v1/pages/${id}`)).toMatchObject({ parent_id: to, in_trash: false });
});

test('a table follows its own edits and those of another window, and a locked one takes no rows', async ({
  page,
  person,
  browser,
  baseURL,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 3);
  const byAmount = { id: 'a', property_id: 'amount', direction: 'asc' };
  // The table is sorted by amount and grouped by date, so a changed amount must move its row and a
  // removed date property must end the grouping.
  const query = {
    filter: [],
    sorts: [byAmount],
    groups: [{ id: 'g', property_id: 'due', property_type: 'date', direction: 'asc' }],
  };
  await person.api(`/database-views/${id}`, {
    database_id: id,
    name: 'Table',
    view_type: 'table',
    query,
    is_default: true,
  });
  const content = JSON.stringify([{ id: crypto.randomUUID(), type: 'database_embed', database_id: id }]);
  // A separate context shares no storage with the first window, so what it learns can only come
  // through the server. It has to be signed in for itself.
  const second = await (await browser.newContext({ baseURL })).newPage();
  await signIn(second, person);
  await open(second, await createPage(person, 'Linked', [], { content }));
  await expect(second.getByRole('button', { name: 'Group 1' })).toBeVisible();

  await open(page, id);
  await page.getByLabel('Page title').fill('Chores');
  await page.getByRole('region', { name: 'Database' }).getByRole('button', { name: 'Add description' }).click();
  await page.keyboard.type('For the weekend');
  await cellOf(page, rowIds[0], 'amount').getByRole('button').first().click();
  await page.keyboard.type('9\n');
  // The rows move once the hand has left them.
  await page.keyboard.press('Escape');
  // The amounts were 1, 2 and 3. With 9 in the first row the order by amount becomes 2, 3, 9.
  await expect(page.locator('.title-cell-name')).toHaveText(['Row 2', 'Row 3', 'Row 1'], { timeout: 5000 });
  await expect(second.getByRole('button', { name: 'Edit database name: Chores' })).toBeVisible();
  await expect(second.getByText('For the weekend')).toBeVisible();
  // The view groups by this property, so it must go on working without it.
  await person.api(`/database-schema/${id}/due`, undefined, 'DELETE');
  await expect(second.getByRole('button', { name: 'Group 1' })).toBeHidden();
  await second.context().close();

  // The lock is set from outside while the page is open, and the page must obey it without being
  // loaded again.
  await person.api(`/v1/pages/${id}`, { properties: { is_locked: true } }, 'PUT');
  await expect(page.getByLabel('Page title')).not.toBeEditable();
  // The button can still be pressed, but must give a message and no row.
  await page.getByRole('main').getByRole('button', { name: 'New page' }).first().click();
  await expect(page.getByText('This page is read-only')).toBeVisible();
  expect(await storedRows(person, id)).toHaveLength(3);
});

test('what is typed right before signing out is stored', async ({ page, person }) => {
  const id = await createPage(person, 'Plan', ['Buy']);
  await open(page, id);
  await page.getByText('Buy').click();
  await page.keyboard.type(' milk');
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /Log out/ }).click();
  await expect(page.getByRole('heading', { name: 'Signed Out' })).toBeVisible();
  // The content is read once without polling, as it has to be stored by the time the signed-out
  // page shows.
  expect((await person.api<PageRecord>(`/v1/pages/${id}`)).content).toContain('Buy milk');
});

test('who logs out during an upload is asked first, and finds the file in its page after the next sign-in', async ({
  page,
  person,
}) => {
  const id = await createPage(person, 'Trip', ['Tickets']);
  await open(page, id);
  let upload: Route | undefined;
  // Only the first upload is held, so the attempt after the next sign-in passes.
  await page.route('**/storage/v1/object/**', (route) => {
    if (upload) return route.continue();
    upload = route;
  });
  await typeAfter(page, 'Tickets', '');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/file');
  await page.getByRole('option', { name: /^File/ }).click();
  const file = { name: 'ticket.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') };
  await page.getByLabel('Choose a file to attach').setInputFiles(file);
  // Logging out before the upload has begun would leave nothing to be asked about.
  await expect.poll(() => upload !== undefined).toBe(true);
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /Log out/ }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Log out' }).click();
  await expect(page.getByRole('heading', { name: 'Signed Out' })).toBeVisible();
  // The server refuses a session that is over.
  await upload?.continue();
  await page
    .getByRole('button', { name: /Continue|Sign in/ })
    .first()
    .click();
  await signInWithForm(page, person, /./);
  // The file is not chosen again, so the window must have kept it through the sign-out and
  // uploaded it anew. The longer limit leaves time for that.
  await expect
    .poll(async () => (await storedBlocks(person, id)).map(({ name }) => name), { timeout: 15_000 })
    .toContain('ticket.pdf');
});

test('a link that is opened right after signing out leads to its page', async ({ page, person }) => {
  const id = await createPage(person, 'Letter', ['Dear Ada']);
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /Log out/ }).click();
  await expect(page.getByText('You are signed out')).toBeVisible();
  // This address is asked for without a session, and must be remembered through the sign-in.
  await open(page, id);
  await page
    .getByRole('button', { name: /Continue|Sign in/ })
    .first()
    .click();
  await signInWithForm(page, person, new RegExp(id));
});

test('the last edited time of a row follows an edit at once', async ({ page, person }) => {
  const { id } = await createTable(person, 'Tasks', 0);
  const edited = { property_id: 'edited', property_name: 'Edited', property_type: 'last_edited_time' };
  await person.api('/database-schema/', { database_id: id, property_position: 9, ...edited });
  const config = { visible_properties: ['title', 'amount', 'edited'] };
  await person.api(`/database-views/${id}`, {
    database_id: id,
    name: 'Table',
    view_type: 'table',
    config,
    is_default: true,
  });
  // The row is written straight into the blocks with a time from 2020, so that a changed time can
  // be told from the old one at a glance.
  const rowId = crypto.randomUUID();
  const headers = { Authorization: `Bearer ${person.accessToken}` };
  const old = { id: rowId, type: 'database_row', database_id: id, parent_id: id, updated_at: '2020-06-15T12:00:00Z' };
  // A refused request raises an error here and not as a missing row further down.
  await page.request.post('/rest/v1/blocks', { headers, data: old, failOnStatusCode: true });
  await open(page, id);
  await expect(cellOf(page, rowId, 'edited')).toContainText('2020');
  await cellOf(page, rowId, 'amount').getByRole('button').first().click();
  await page.keyboard.type('9');
  // The click leaves the cell and so confirms the amount.
  await page.getByLabel('Page title').click();
  await expect(cellOf(page, rowId, 'edited')).not.toContainText('2020', { timeout: 5000 });
});

test('who makes a database without a connection goes on writing, and stays there when it is created', async ({
  page,
  person,
  context,
}) => {
  const id = await createPage(person, 'Letter', ['first', 'last']);
  await open(page, id);
  await typeAfter(page, 'first', '\n');
  // What comes next happens offline, so the new line has to be stored before.
  await waitUntilSaved(page);
  await context.setOffline(true);
  await page.keyboard.type('/full');
  await page.getByRole('option', { name: 'Database - Full Page' }).click();
  await expect(page.getByText('Creating the database...')).toBeVisible();
  // The caret must stand below the waiting database at once, so that writing can go on without a
  // click.
  await page.keyboard.type('Below it. ');
  await typeAfter(page, 'last', ' words');
  await context.setOffline(false);
  await expect(page.getByRole('tab', { name: 'Table view' })).toBeVisible({ timeout: 15_000 });
  // No click comes before these words. They land in the last line only if the finished database
  // has not taken the focus.
  await page.keyboard.type(' of mine');
  // The second block has no text and leaves an empty piece. The two blanks after 'Below it.' are
  // its own and that of the separator.
  await expect.poll(() => storedLines(person, id)).toBe('first /  / Below it.  / last words of mine');
  await expect(page).toHaveURL(new RegExp(`${id}$`));
});

test('a name typed before its view has loaded is kept, as is a card that was added without a connection', async ({
  page,
  person,
  context,
}) => {
  const { id } = await createTable(person, 'Tasks', 1);
  for (const [name, view_type] of [
    ['Table', 'table'],
    ['Board', 'board'],
    ['List', 'list'],
  ]) {
    const view = { database_id: id, name, view_type, config: {}, is_default: name === 'Table' };
    await person.api(`/database-views/${id}`, view);
  }
  await open(page, id);
  // The board is opened while there is a connection, unlike the list, which is asked for only
  // after it is lost.
  await page.getByRole('tab', { name: 'Board' }).click();
  await expect(page.getByRole('article', { name: 'Row 1' })).toBeVisible();
  await context.setOffline(true);
  await page.locator('[data-quick-add]').first().click();
  await page.keyboard.type('Milk\n');
  await page.getByRole('tab', { name: 'List' }).click();
  await expect(page.getByText('Waiting for a connection to the server...')).toBeVisible();
  // The view is not there yet, but the new row and its name must already be taken in.
  await page.getByRole('button', { name: 'New page', exact: true }).click();
  await page.keyboard.type('Bread\n');
  await context.setOffline(false);
  await expect(page.getByRole('article', { name: 'Bread' })).toBeVisible({ timeout: 15_000 });
  await waitUntilSaved(page);
  const titles = (await storedRows(person, id)).map(({ properties }) => extractTextFromRichText(properties.title));
  // Each row exists exactly once and in the order in which it was made, although both were sent
  // only afterwards.
  expect(titles).toEqual(['Row 1', 'Milk', 'Bread']);
});

test('something that is first opened without a connection waits for one, and the page stays', async ({
  page,
  person,
  context,
}) => {
  // The text typed before the connection is lost must survive while the page waits for something
  // to open.
  const id = await createPage(person, 'Letter', ['first']);
  await open(page, id);
  await typeAfter(page, 'first', ' line');
  await context.setOffline(true);
  await page.getByLabel('Page title').hover();
  await page.getByRole('button', { name: 'Add icon' }).click();
  await expect(page.getByText('This opens as soon as there is one.')).toBeVisible();
  await expect(page.getByText('first line')).toBeVisible();

  // Only the last thing that was asked for opens, and nothing that was called off.
  const card = page.getByRole('status').filter({ hasText: 'Loading...' });
  await page.getByRole('button', { name: 'Quick Task' }).press('Enter');
  // Asking for something else has to end the waiting of the first button, or both would open
  // later.
  await expect(page.getByRole('button', { name: 'Add icon' })).toHaveAttribute('aria-expanded', 'false');
  await expect(card).toBeVisible();
  // Escape calls the waiting off, and what was asked for must not open when the connection
  // returns.
  await page.keyboard.press('Escape');
  await expect(card).toBeHidden();
  await page.getByRole('button', { name: 'Transcribe audio' }).click();
  await expect(card).toBeVisible();
  // This takes the place of the audio request, which was waiting until now.
  await page.getByRole('button', { name: 'Add cover' }).click();
  await expect(card).toBeVisible();
  await context.setOffline(false);
  await expect(page.getByRole('dialog', { name: 'Add cover' })).toBeVisible();
  // Four things were asked for, and a single dialog opens.
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await expect.poll(() => storedLines(person, id)).toBe('first line');
});

test('Enter that confirms a composed word leaves the cell open, also when it is reported after the word', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await createTable(person, 'Notes', 2);
  await open(page, id);
  const client = await context.newCDPSession(page);
  // Builds up a word, fixes it and only then sends the Enter that confirmed it, by which time the
  // composition is over. The key can be told from a plain Enter by its code 229 alone.
  const compose = async (text: string) => {
    await client.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    await client.send('Input.insertText', { text });
    // Safari reports the key only now, with the code of an input method.
    const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
    await client.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    await client.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  };
  const cell = cellOf(page, rowIds[0], 'note');
  await cell.click();
  await compose('日本');
  // The second word can only go into the same cell if the Enter after the first has not closed it.
  await compose('語');
  await expect(cell.getByRole('textbox')).toBeFocused();
  await expect(cell.getByRole('textbox')).toHaveValue('日本語');
  // This one is a plain Enter, which must end the editing and lead to the row below.
  await page.keyboard.press('Enter');
  await expect(cellOf(page, rowIds[1], 'note').getByRole('textbox')).toBeFocused();
  await expect(cell).toHaveText('日本語');
});
