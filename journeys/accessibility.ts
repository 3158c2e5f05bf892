import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';

interface AxeResults {
  violations: Array<{ id: string; impact: string; nodes: Array<{ html: string }> }>;
}

/** The serious and critical accessibility violations of the page as it stands, or those of some rules only. */
export async function seriousViolations(page: Page, rules?: string[]): Promise<string[]> {
  // The page's content security policy refuses a script tag.
  if (!(await page.evaluate(() => 'axe' in window))) {
    await page.evaluate(await readFile('node_modules/axe-core/axe.min.js', 'utf8'));
  }
  return page.evaluate(async (runOnly) => {
    const { axe } = window as unknown as { axe: { run: (options: object) => Promise<AxeResults> } };
    const { violations } = await axe.run(runOnly ? { runOnly } : {});
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  }, rules);
}

/** What tends to go wrong in an open menu: names that omit the visible text, stray tab stops, foreign children. */
export async function menuViolations(page: Page): Promise<string[]> {
  await page.getByRole('menuitem').first().waitFor();
  return seriousViolations(page, ['label-content-name-mismatch', 'aria-hidden-focus', 'aria-required-children']);
}
