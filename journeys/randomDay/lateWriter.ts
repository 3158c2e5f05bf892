import type { Locator, Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { expect, PASSWORD, type Person } from '../fixtures';
import { asksBeforeLeaving } from '../testData';
import type { BadLine } from './badLine';
import type { Place, TypedWords } from './typedWords';

/** Nobody waits longer for something to appear, but does something else instead. */
const PATIENCE_MS = 2500;

/** Somebody who writes in one window. Of two, one writes at the end of each line and the other one at its beginning. */
export class LateWriter {
  #count = 0;

  constructor(
    readonly page: Page,
    readonly line: BadLine,
    readonly person: Person,
    readonly letter: string,
    readonly edge: 'End' | 'Home',
    readonly typed: TypedWords,
    readonly tell: (event: string) => void,
  ) {}

  /** The page in the address. */
  get openId(): string {
    return new URL(this.page.url()).pathname.split('/').at(-1) ?? '';
  }

  get lines(): Locator {
    return this.page.locator('[data-rich-text-display], [data-slate-editor]');
  }

  async appears(what: Locator, milliseconds = PATIENCE_MS): Promise<boolean> {
    return what
      .first()
      .waitFor({ timeout: milliseconds })
      .then(() => true)
      .catch(() => false);
  }

  /** Goes to an address without loading the app anew, as a link inside it does, which also takes the focus. */
  async goTo(path: string): Promise<void> {
    await this.page.evaluate((address) => {
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      history.pushState(null, '', address);
      window.dispatchEvent(new PopStateEvent('popstate'));
    }, path);
  }

  async open(id: string, label: string): Promise<boolean> {
    this.tell(`opens ${label}`);
    await this.goTo(`/files/editor/${id}`);
    return this.appears(this.lines);
  }

  async click(field: Locator): Promise<boolean> {
    return field
      .click({ timeout: PATIENCE_MS })
      .then(() => true)
      .catch(() => false);
  }

  /** Types a word at this window's edge of the field that has the focus, sometimes with a rest in the middle of it. */
  async type(place: Place, random: Random, readShown = () => this.readFocused()): Promise<string> {
    this.#count += 1;
    const word = `${this.letter}${this.#count}z`;
    await this.page.keyboard.press(`Control+${this.edge}`);
    const text = this.edge === 'End' ? ` ${word}` : `${word} `;
    const half = random.chance(0.3) ? random.below(text.length) : 0;
    await this.page.keyboard.type(text.slice(0, half));
    if (half > 0) await this.page.waitForTimeout(random.below(1500));
    await this.page.keyboard.type(text.slice(half));
    let shown = await readShown();
    for (let tries = 0; tries < 20 && !shown.includes(word); tries += 1) {
      await this.page.waitForTimeout(100);
      shown = await readShown();
    }
    this.tell(`types "${word}" into ${place.label}, and sees ${shown.replaceAll('\n', ' / ')}`);
    // What is typed while the window turns to the sign-in goes nowhere, which the person sees.
    const isCut = !shown.includes(word) && (await this.isSignedOut());
    if (isCut) this.typed.cut(place, word);
    else this.typed.add(place, word, shown);
    return word;
  }

  readLines = (): Promise<string> =>
    this.lines.evaluateAll((lines) => {
      // An empty line shows a hint.
      const read = (line: Element) => (line.querySelector('.rich-text-placeholder') ? '' : (line.textContent ?? ''));
      return lines.map(read).join('\n').replaceAll('\uFEFF', '');
    });

  readFocused(): Promise<string> {
    return this.page.evaluate(() => {
      const field = document.activeElement;
      if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value;
      return field instanceof HTMLElement && field.isContentEditable ? (field.textContent ?? '') : '';
    });
  }

  async isSignedOut(): Promise<boolean> {
    return this.page.url().includes('/login') || (await this.page.getByLabel('Password', { exact: true }).isVisible());
  }

  async connect(): Promise<void> {
    this.tell('is connected again');
    this.line.become('bad');
    await this.page.context().setOffline(false);
  }

  /** Signs in again where the session has ended. */
  async signInIfAsked(): Promise<boolean> {
    if (!(await this.isSignedOut())) return false;
    const { page } = this;
    if (this.line.state === 'down') await this.connect();
    const password = page.getByLabel('Password', { exact: true });
    const again = page.getByRole('button', { name: 'Continue to Sign In' });
    this.tell('signs in again');
    if (await again.isVisible()) await again.click();
    const account = page.getByRole('button', { name: this.person.email });
    await password.or(account).first().waitFor();
    if (await account.isVisible()) await account.click();
    await page.getByLabel('Email').fill(this.person.email);
    await password.fill(PASSWORD);
    await page.keyboard.press('Enter');
    await page.getByRole('complementary', { name: 'Sidebar' }).waitFor();
    return true;
  }

  /** Leaves the field, and waits until the window would close without a question. */
  async saveAll(): Promise<void> {
    const { page } = this;
    await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
    await expect(async () => {
      // A window notices only now that its session ended while it was offline.
      await this.signInIfAsked();
      expect(await asksBeforeLeaving(page), `${this.letter} has saved everything`).toBe(false);
    }).toPass({ timeout: 30_000 });
    this.tell('has saved everything');
  }
}
