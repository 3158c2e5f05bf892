import type { Appearance } from './themeRules';

/** Shows a theme on the page: classes on the root element and the body, and the browser's theme color. */
export function applyAppearance({ classes, themeColor }: Appearance): void {
  for (const element of [document.documentElement, document.body]) {
    element.classList.remove('light', 'dark', 'brand');
    element.classList.add(...classes);
  }
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', themeColor);
}
