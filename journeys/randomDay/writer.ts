import type { Locator, Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { mergePageChildrenIntoContent } from '../../src/shared/pageRecords';
import type { PageRecord } from '../../src/shared/records';
import { expect, type Person } from '../fixtures';

/** Longer than every refresh timer of the app. */
const LONG_PAUSE_MS = 65_000;

/** Types numbered words in a window, and remembers in which page or row each one must be stored. */
export class Writer {
  readonly expected = new Map<string, string[]>();
  #count = 0;

  constructor(
    readonly page: Page,
    readonly random: Random,
    private readonly prefix: string,
  ) {}

  expect(recordId: string, text: string): void {
    this.expected.set(recordId, [...(this.expected.get(recordId) ?? []), text]);
  }

  /** The page in the address. */
  get openId(): string {
    return new URL(this.page.url()).pathname.split('/').at(-1) ?? '';
  }

  async pause(): Promise<void> {
    for (const milliseconds of [LONG_PAUSE_MS, 4000]) {
      await this.page.clock.fastForward(milliseconds);
      await this.page.waitForTimeout(250);
    }
  }

  /** Types a word where the caret is, with `midWord` in the middle of it. The field must still be there afterward. */
  async typeWord(recordId: string, midWord?: () => Promise<void>): Promise<void> {
    this.#count += 1;
    const word = `${this.prefix}${this.#count}end`;
    await this.page.keyboard.type(` ${word.slice(0, -3)}`);
    if (midWord) await midWord();
    else if (this.random.chance(0.3)) await this.pause();
    await this.page.keyboard.type('end');
    this.expect(recordId, word);
    const focusedText = () =>
      this.page.evaluate(() => {
        const field = document.activeElement;
        if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value;
        return field instanceof HTMLElement && field.isContentEditable ? field.textContent : 'the editor went away';
      });
    await expect.poll(focusedText, { timeout: 3000 }).toContain(word);
  }

  /** Puts the caret at the end of a field or a block. */
  async clickInto(field: Locator): Promise<void> {
    await field.click();
    await this.page.keyboard.press('Control+End');
  }

  /** What was typed here and is not stored where it belongs. */
  async findMissing(person: Person): Promise<string[]> {
    const missing = [...this.expected].map(async ([id, texts]) => {
      const loaded = await person.api<PageRecord>(`/v1/pages/${id}?include=children`);
      const { content, properties } = mergePageChildrenIntoContent(loaded, loaded.children);
      const { metadata: _history, ...values } = properties;
      const stored = JSON.stringify([content, values]);
      return texts.filter((text) => !stored.includes(text));
    });
    return (await Promise.all(missing)).flat();
  }
}
