/*
 * Drives the import dialog in a browser and compares what the page shows with the import history
 * the server keeps. Route handlers decide when an answer arrives or whether it arrives at all, so
 * each test fixes an order of events that would otherwise depend on timing. The first test follows
 * a whole import into the sidebar and its pages, the second breaks the connection around a
 * failure, and the third switches accounts while an upload is held back. Handlers must be in place
 * before the file is given to the dialog, as that starts the upload.
 */
import { exportId, markdownExport, zipOf } from '../server/api/import/testing/sampleExport';
import { addAccount, chooseAccount, expect, type Person, test } from './fixtures';

test('an export is dropped, counted up, and found in the workspace; a sound file is refused', async ({
  page,
  person,
}) => {
  await page.getByRole('link', { name: 'Imports' }).click();
  await expect(page.getByText('No imports yet.')).toBeVisible();
  await page.getByRole('button', { name: 'Start Import' }).click();
  const dialog = page.getByRole('dialog', { name: 'Import Content' });
  // The refusal must leave the dialog open, because the same dialog takes the dropped archive
  // further down.
  await dialog
    .locator('input[type=file]')
    .setInputFiles({ name: 'talk.mp3', mimeType: 'audio/mpeg', buffer: Buffer.from('x') });
  await expect(dialog.getByRole('alert')).toContainText('Audio files should use the recording/transcription workflow.');

  // A DataTransfer can only be made inside the page, and arguments travel there as plain values,
  // so the bytes go over as an array of numbers. The upper-case ending of the file name has to be
  // accepted as well.
  const dataTransfer = await page.evaluateHandle(
    (bytes) => {
      const transfer = new DataTransfer();
      transfer.items.add(new File([new Uint8Array(bytes)], 'Export.ZIP'));
      return transfer;
    },
    [...markdownExport()],
  );
  // The history lists the job before the notice has heard of its end.
  await page.route('**/v1/import/status/*', async (route) => {
    // Each status question that reaches this handler waits until the file name stands in the main
    // area.
    await page.getByRole('main').getByText('Export.ZIP').waitFor();
    await route.continue();
  });
  // The import begins, and the answer gets lost. So the first question is whether there is one.
  await page.route('**/api/v1/import', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  // The handler registered last is asked first, so this one lets the first status question through
  // at once. It is then used up, and later questions fall to the waiting handler above.
  await page.route('**/v1/import/status/*', (route) => route.continue(), { times: 1 });
  // The prompt changes its words during a drag, so the drop below finds its target only after the
  // dragover was handled.
  await dialog.getByText('Drop your Notion export ZIP').dispatchEvent('dragover', { dataTransfer });
  await dialog.getByText('Drop the Notion ZIP to start').dispatchEvent('drop', { dataTransfer });
  await expect(page.getByText('Successfully imported 14 items.')).toBeVisible();
  await expect(dialog).toBeHidden();
  await expect(page.getByRole('progressbar', { name: '100% complete' })).toBeVisible();
  // The match also compares the length of the list, so a second import started because of the lost
  // answer would fail here.
  const { imports } = await person.api<{ imports: unknown[] }>('/v1/import/history');
  expect(imports).toMatchObject([{ file_name: 'Export.ZIP', status: 'completed' }]);

  await page.getByRole('complementary', { name: 'Sidebar' }).getByText('Home: our plans').click();
  const main = page.getByRole('main');
  await expect(main.getByText('Stray')).toBeVisible();
  await expect(main.getByText('1.50')).toBeVisible();
  // A picture that could not be loaded has a natural width of 0, so 1 shows that its bytes arrived
  // and could be decoded.
  await expect(main.locator('img[src*="100_.png"]')).toHaveJSProperty('naturalWidth', 1);
  await expect(main.locator('img[src*="100_.png"]').locator('..')).toHaveCSS('aspect-ratio', '1 / 1');
  await main.getByRole('link', { name: 'notes', exact: true }).click();
  await expect(main.getByRole('checkbox', { name: 'Toggle to-do state' })).toBeChecked();
});

test('an import that fails while the connection is lost tells the reason afterwards', async ({
  page,
  context,
  person,
}) => {
  // The word can be found in the archive only because it is stored there uncompressed. Overwriting
  // its 7 bytes with 7 others keeps every offset valid, while the content no longer fits its
  // checksum.
  const archive = Buffer.from(zipOf({ [`Page ${exportId(1)}.md`]: '# Page\n\nspoiled' }, 0));
  archive.fill('?', archive.indexOf('spoiled'), archive.indexOf('spoiled') + 7);
  const statusAddress = '**/v1/import/status/*';
  await page.route(statusAddress, (route) => route.abort());
  await page.getByRole('link', { name: 'Imports' }).click();
  await page.getByRole('button', { name: 'Start Import' }).click();
  const file = { name: 'Export.zip', mimeType: 'application/zip', buffer: archive };
  await page.getByRole('dialog', { name: 'Import Content' }).locator('input[type=file]').setInputFiles(file);
  const notice = page.locator('.import-status-notification');
  await expect(notice).toContainText('Could not retrieve import status.');

  const statuses = async () => {
    const { imports } = await person.api<{ imports: { status: string }[] }>('/v1/import/history');
    return imports.map(({ status }) => status);
  };
  // The import must have failed on the server while the window still cannot ask, or the notice
  // would not have to catch up.
  await expect.poll(statuses).toEqual(['failed']);

  await context.setOffline(true);
  // The block is lifted while the window is offline, so the first question after the connection
  // returns can already succeed.
  await page.unroute(statusAddress);
  await context.setOffline(false);
  await expect(notice).toContainText('Import failed.');
  await expect(notice).toContainText('none of its pages could be read');
});

test('an upload is seen among the imports when its dialog is closed, and is nothing to tell the next account', async ({
  page,
  person,
  server,
}) => {
  const other = await server.signUp('other');
  await addAccount(page, other);
  let release = () => {};
  // The promise runs its function at once, so release is the real resolver before a request can
  // wait on it.
  const isHeld = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/api/v1/import', async (route) => {
    await isHeld;
    // The answer is made up here and the upload never reaches the server, so the history stays
    // empty for both accounts.
    await route.fulfill({ json: { importId: 'none', status: 'processing', files: { pages: 3 } } });
  });
  await page.getByRole('link', { name: 'Imports' }).click();
  await page.getByRole('button', { name: 'Start Import' }).click();
  const dialog = page.getByRole('dialog', { name: 'Import Content' });
  const file = { name: 'Export.zip', mimeType: 'application/zip', buffer: Buffer.from('x') };
  await dialog.locator('input[type=file]').setInputFiles(file);
  await expect(dialog.getByRole('progressbar')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(dialog).toBeHidden();
  const upload = page.getByRole('main').getByRole('listitem');
  await expect(upload).toHaveText(/Export.zip.*uploading/);

  const openImportsOf = async ({ email }: Person) => {
    await chooseAccount(page, email);
    // The new address shows that the switch has happened before the link to the imports is used.
    await expect(page).toHaveURL(/\/dashboard$/);
    await page.getByRole('link', { name: 'Imports' }).click();
  };
  await openImportsOf(person);
  await expect(page.getByText('No imports yet.')).toBeVisible();
  await openImportsOf(other);
  await expect(upload).toHaveText(/Export.zip.*uploading/);
  await openImportsOf(person);
  // The wait is set up before the answer is released, as a response that came earlier would be
  // missed. By then the first account is showing, and it must learn nothing of the other one's
  // job.
  const answered = page.waitForResponse('**/api/v1/import');
  release();
  await answered;
  await expect(page.getByText('No imports yet.')).toBeVisible();
  await expect(page.locator('.import-status-notification')).toBeHidden();
});
