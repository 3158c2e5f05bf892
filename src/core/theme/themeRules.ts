export const THEME_NAMES = ['light', 'dark', 'system', 'brand'] as const;
export type ThemeName = (typeof THEME_NAMES)[number];
export const DEFAULT_THEME: ThemeName = 'brand';

export function isThemeName(value: unknown): value is ThemeName {
  return THEME_NAMES.some((name) => name === value);
}

/** What a chosen theme comes down to: "system" becomes light or dark. */
export function effectiveThemeOf(theme: string, systemPrefersDark: boolean): string {
  if (theme !== 'system') return theme;
  return systemPrefersDark ? 'dark' : 'light';
}

export interface Appearance {
  /** Classes of the root element and the body. */
  classes: string[];
  /** Color of the browser's own frame. */
  themeColor: string;
}

export function appearanceOf(effectiveTheme: string): Appearance {
  if (effectiveTheme === 'brand') return { classes: ['light', 'brand'], themeColor: '#1B2232' };
  if (effectiveTheme === 'dark') return { classes: ['dark'], themeColor: '#0f0f0f' };
  return { classes: ['light'], themeColor: '#ffffff' };
}

export function themeLabel(theme: string, systemPrefersDark: boolean): string {
  switch (theme) {
    case 'light':
      return 'Light';
    case 'dark':
      return 'Dark';
    case 'system':
      return `System (${systemPrefersDark ? 'Dark' : 'Light'})`;
    case 'brand':
      return 'Brand';
    default:
      return 'Unknown';
  }
}
