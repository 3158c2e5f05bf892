import { createContext, type ReactNode, use, useCallback, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { logger } from '../../shared/logger';
import { localStore } from '../safeStorage';
import { useSettings } from '../settings/SettingsProvider';
import { applyAppearance } from './applyAppearance';
import { appearanceOf, DEFAULT_THEME, effectiveThemeOf, isThemeName, type ThemeName, themeLabel } from './themeRules';
import { useSystemPrefersDark } from './useSystemPrefersDark';

const STORAGE_KEY = 'theme';
/** The account's theme where the device's is another one, so that the next start does not show the wrong one first. */
const ACCOUNT_THEME_KEY = 'account_theme';

export interface ThemeValue {
  /** The chosen name; an account's settings may hold one that this version doesn't know. */
  theme: string;
  systemPrefersDark: boolean;
  /** "system" resolved to "light" or "dark"; otherwise the chosen name. */
  effectiveTheme: string;
  isDarkMode: boolean;
  isSystemTheme: boolean;
  /** Also true for "brand". */
  isLightTheme: boolean;
  isDarkTheme: boolean;
  setTheme: (theme: ThemeName) => void;
  toggleTheme: () => void;
  getThemeDisplayName: (theme: string) => string;
}

export const ThemeContext = createContext<ThemeValue | null>(null);

/** The light values that a component shows where no theme is provided. */
const LIGHT: ThemeValue = {
  theme: 'light',
  systemPrefersDark: false,
  effectiveTheme: 'light',
  isDarkMode: false,
  isSystemTheme: false,
  isLightTheme: true,
  isDarkTheme: false,
  setTheme: () => {},
  toggleTheme: () => {},
  getThemeDisplayName: (theme) => themeLabel(theme, false),
};

function storedTheme(): ThemeName {
  const stored = localStore.getText(STORAGE_KEY);
  return isThemeName(stored) ? stored : DEFAULT_THEME;
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const { settings, wasRead, updateSettings } = useSettings();
  const systemPrefersDark = useSystemPrefersDark();

  // The account's choice replaces the device's whenever it arrives or changes.
  const [accountTheme, setAccountTheme] = useState(
    () => settings.theme || localStore.getText(ACCOUNT_THEME_KEY) || undefined,
  );
  const [theme, setChosen] = useState<string>(() => accountTheme || storedTheme());
  if (settings.theme && settings.theme !== accountTheme) {
    setAccountTheme(settings.theme);
    setChosen(settings.theme);
  }
  useEffect(() => {
    if (!settings.theme) return;
    if (settings.theme === localStore.getText(STORAGE_KEY)) localStore.remove(ACCOUNT_THEME_KEY);
    else localStore.setText(ACCOUNT_THEME_KEY, settings.theme);
  }, [settings.theme]);

  // Known only once the settings are read: before that, a switch to an account with the same theme would flicker.
  const isOfEarlierAccount = wasRead && !settings.theme && Boolean(accountTheme);
  useLayoutEffect(() => {
    if (!isOfEarlierAccount) return;
    localStore.remove(STORAGE_KEY);
    localStore.remove(ACCOUNT_THEME_KEY);
    setAccountTheme(undefined);
    setChosen(DEFAULT_THEME);
  }, [isOfEarlierAccount]);

  const effectiveTheme = effectiveThemeOf(theme, systemPrefersDark);
  useLayoutEffect(() => {
    const show = () => applyAppearance(appearanceOf(effectiveTheme));
    // Paper is white, and browsers leave out the dark background.
    const showOnPaper = () => applyAppearance(appearanceOf('light'));
    show();
    window.addEventListener('beforeprint', showOnPaper);
    window.addEventListener('afterprint', show);
    return () => {
      window.removeEventListener('beforeprint', showOnPaper);
      window.removeEventListener('afterprint', show);
    };
  }, [effectiveTheme]);

  const setTheme = useCallback(
    (next: ThemeName) => {
      if (!isThemeName(next)) {
        console.warn('Invalid theme value:', next);
        return;
      }
      setChosen(next);
      localStore.setText(STORAGE_KEY, next);
      updateSettings({ theme: next }).catch((error: unknown) => {
        logger.error('Failed to save theme preference:', error);
      });
    },
    [updateSettings],
  );

  const value = useMemo<ThemeValue>(() => {
    const isDarkMode = effectiveTheme === 'dark';
    return {
      theme,
      systemPrefersDark,
      effectiveTheme,
      isDarkMode,
      isSystemTheme: theme === 'system',
      isLightTheme: !isDarkMode,
      isDarkTheme: isDarkMode,
      setTheme,
      toggleTheme: () => setTheme(isDarkMode ? 'light' : 'dark'),
      getThemeDisplayName: (name) => themeLabel(name, systemPrefersDark),
    };
  }, [theme, systemPrefersDark, effectiveTheme, setTheme]);

  return <ThemeContext value={value}>{children}</ThemeContext>;
}

/** With `optional`, a component also works outside a provider, in light colors. */
export function useTheme({ optional = false } = {}): ThemeValue {
  const value = use(ThemeContext);
  if (value) return value;
  if (optional) return LIGHT;
  throw new Error('useTheme must be used within a ThemeProvider');
}
