/*
 * Checks that a synced block and its copy stay equal while two windows write at the same time.
 * Both windows belong to one context and so share the sign-in. The saves of the "Notes" page are
 * held back while the first window works, which forces the order in which the changes reach the
 * server. In the end the copy is unlinked and the stored page is read back.
 */
import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';
import { createPage, waitUntilSaved } from './testData';

const lines = (page: Page) => page.locator('.synced-block [data-block-id]');

/**
 * The click lands somewhere within the words, so End moves the caret behind them. Waiting for the
 * focus keeps the first keys from getting lost.
 */
async function typeBehind(page: Page, words: string, typed: string): Promise<void> {
  await page.getByText(words, { exact: true }).click();
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.press('End');
  await page.keyboard.type(typed);
}

async function fromSyncMenu(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Sync options' }).click();
  await page.getByRole('menuitem', { name }).click();
}

test('a synced block is copied to a page that is being written in, and both follow each other', async ({
  page,
  context,
  person,
}) => {
  const [plan, notes] = [await createPage(person, 'Plan', ['']), await createPage(person, 'Notes', ['Own'])];
  const other = await context.newPage();
  // Shared by `whileUnsaved` and the route below. It starts out resolved, so saves pass freely
  // until some work is under way.
  let held = Promise.resolve();
  /** Keeps the second window's saves from the server while the first one works. */
  const whileUnsaved = async (work: () => Promise<void>) => {
    held = work();
    await held;
  };
  await other.route(`**/v1/pages/${notes}`, async (route) => {
    // Only saves that carry content wait. Other requests for this page go on at once.
    if (route.request().postData()?.includes('"content"')) await held;
    await route.continue();
  });
  await Promise.all([page.goto(`/files/editor/${plan}`), other.goto(`/files/editor/${notes}`)]);
  await page.locator('.text-block').click();
  await page.keyboard.type('/sync\n');
  await expect(page.locator('.synced-block .rich-text-editor')).toBeFocused();
  await page.keyboard.type('Milk\nBread');

  // "Own words" is typed but not yet stored when the copy is added to the same page. The late save
  // must not wipe out the copy, nor the copy the words.
  await whileUnsaved(async () => {
    await typeBehind(other, 'Own', ' words');
    await fromSyncMenu(page, 'Copy to another page');
    await page.getByRole('dialog').getByRole('button', { name: 'Notes' }).click();
    await expect(page.getByText('Original block (1 copy)')).toBeVisible();
  });
  await expect(lines(other)).toHaveText(['Milk', 'Bread']);
  await expect(other.getByText('Synced copy', { exact: true })).toBeVisible();

  // Each window changes a different line, and the first one is saved before the second. Both
  // changes have to survive in both windows.
  await whileUnsaved(async () => {
    await typeBehind(other, 'Bread', ' rolls');
    await typeBehind(page, 'Milk', ' powder');
    await waitUntilSaved(page);
  });
  for (const window of [page, other]) await expect(lines(window)).toHaveText(['Milk powder', 'Bread rolls']);

  await fromSyncMenu(other, 'Go to original');
  await expect(other).toHaveURL(new RegExp(`${plan}#block-`));
  await expect(other.getByText('Original block (1 copy)')).toBeVisible();
  await other.goBack();
  // Has to be registered before the click, since Playwright dismisses a dialog that nobody listens
  // for, and the block would stay linked.
  other.once('dialog', (question) => question.accept());
  await fromSyncMenu(other, 'Unlink from original');
  await expect(other.locator('[data-block-id]')).toHaveText(['Own words', 'Milk powder', 'Bread rolls']);
  await expect(page.getByText('Original block (no copies)')).toBeVisible();
  await waitUntilSaved(other);
  expect((await person.api<PageRecord>(`/v1/pages/${notes}`)).content).toMatch(/Own words.*Milk powder.*Bread rolls/);
});
