import { findHeadlessChromium } from '../scripts/prepare.mjs';
import { expect, signInWithForm, test } from './fixtures';

const serverSettings: Record<string, string> = {};

// Any name but localhost is an insecure context, where browsers hide many functions.
test.use({
  serverSettings,
  launchOptions: { executablePath: findHeadlessChromium(), args: ['--host-resolver-rules=MAP notes.test 127.0.0.1'] },
});

test('on a plain-http address a person writes a page and learns why nothing is recorded', async ({ page, server }) => {
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.message));
  const person = await server.signUp('plain');
  // The server answers only under names that it was told, and its port is known only now.
  serverSettings.SITE_URL = server.address.replace(/localhost|127\.0\.0\.1/, 'notes.test');
  await server.restart();
  await page.goto(`${serverSettings.SITE_URL}/login`);
  expect(await page.evaluate(() => window.isSecureContext)).toBe(false);
  await signInWithForm(page, person);

  await page.getByRole('button', { name: 'New page' }).first().click();
  await expect(page).toHaveURL(/\/files\/editor\//);
  await page.keyboard.type('Without a certificate');
  await expect.poll(async () => JSON.stringify(await person.api('/v1/pages'))).toContain('Without a certificate');

  // Allowing the microphone would not help here.
  const dialog = page.getByRole('dialog');
  const reason = dialog.getByText('only on https or localhost');
  await page.getByRole('button', { name: 'Transcribe audio' }).click();
  await expect(reason).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(dialog).toHaveCount(0);
  // A Chromium without windows has no recognizer that could answer.
  await page.evaluate(() => {
    Object.assign(Reflect.get(window, 'webkitSpeechRecognition').prototype, {
      start(this: { onerror(event: { error: string }): void }) {
        setTimeout(() => this.onerror({ error: 'not-allowed' }));
      },
    });
  });
  await page.getByRole('button', { name: 'Quick Task' }).click();
  await dialog.getByRole('button', { name: 'Start voice input' }).click();
  await expect(reason).toBeVisible();
  expect(errors).toEqual([]);
});
