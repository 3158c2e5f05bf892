import { expect, type Page, test } from '@playwright/test';
import { type ServedPages, serveEditorPage } from '../bench/pages/serve';

/* The lines of a page answer the keys as those of a plain text area do. */

test.describe.configure({ mode: 'default' });

let pages: ServedPages;
test.beforeAll(async () => {
  pages = await serveEditorPage();
});
test.afterAll(() => pages.close());

const LINES = ['ab cd', 'ef', '', 'gh ij', 'kl'];

/** Played one after the other, with a letter after each. */
const SEQUENCES = [
  // A selection over several lines ends where the key leads.
  ...['Control+Home', 'End', 'PageDown', 'ArrowRight', 'ArrowUp'].map(
    (key) => `Control+Home Shift+ArrowDown Shift+ArrowDown ${key}`,
  ),
  'Control+a ArrowLeft',
  // At the border of a line, they go on in the next one.
  'End Control+ArrowRight Control+ArrowRight',
  'Control+End Home ArrowLeft',
  // With Shift, the keys change what is selected.
  'Control+End Home Shift+ArrowLeft Shift+ArrowLeft',
  'Control+Home End Shift+ArrowRight Shift+ArrowRight Shift+ArrowLeft Shift+ArrowLeft',
  'Home Shift+ArrowDown Shift+ArrowDown Shift+ArrowUp',
  'End Control+Delete Shift+ArrowRight Delete',
  'Home Control+Shift+End Shift+ArrowLeft',
];

const textOf = (page: Page) =>
  page.locator('.block-container').evaluateAll((blocks) =>
    blocks.map((block) => {
      const text = block.querySelector('.rich-text-editor, [data-rich-text-display]')?.cloneNode(true);
      if (text instanceof Element) text.querySelector('.rich-text-placeholder')?.remove();
      return (text?.textContent ?? '').replaceAll('\uFEFF', '');
    }),
  );

test('keys lead through the lines of a page as through those of a plain text', async ({ page, context }) => {
  test.slow();
  const plain = await context.newPage();
  await plain.setContent('<textarea rows="9" cols="40"></textarea>');
  const area = plain.getByRole('textbox');
  await area.fill(LINES.join('\n'));
  const wanted: string[] = [];
  for (const sequence of SEQUENCES) {
    for (const key of [...sequence.split(' '), 'Q']) await plain.keyboard.press(key);
    wanted.push(await area.inputValue());
  }
  await plain.close();

  await page.goto(`${pages.address}/?blocks=1`);
  await page.locator('[data-rich-text-display]').click();
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.press('Control+a');
  await page.keyboard.type(LINES.join('\n'));
  for (const [step, sequence] of SEQUENCES.entries()) {
    for (const key of [...sequence.split(' '), 'Q']) {
      await page.keyboard.press(key);
      // The first one takes the line only.
      if (key === 'Control+a') await page.keyboard.press(key);
    }
    expect((await textOf(page)).join('\n'), sequence).toBe(wanted[step]);
  }
});
