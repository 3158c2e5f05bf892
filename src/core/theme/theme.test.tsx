// @vitest-environment happy-dom
import { readFileSync } from 'node:fs';
import { act, cleanup, render } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SettingsContext, type SettingsValue } from '../settings/SettingsProvider';
import { DEFAULT_SETTINGS, type UserSettings } from '../settings/userSettings';
import { ThemeProvider, type ThemeValue, useTheme } from './ThemeProvider';
import { appearanceOf, effectiveThemeOf, isThemeName } from './themeRules';

/** An operating system whose preference the test changes. */
function fakeSystem(prefersDark: boolean) {
  // The same object answers each matchMedia call, so the listener the hook adds and the value it
  // reads later belong together.
  const system = Object.assign(new EventTarget(), { matches: prefersDark });
  vi.stubGlobal('matchMedia', () => system);
  return (dark: boolean) => {
    // The value changes before the event goes out, because React reads the snapshot again as soon
    // as the listener is told. The other way round it would find the old value and not render.
    system.matches = dark;
    system.dispatchEvent(new Event('change'));
  };
}

/**
 * Probe and App assign these anew at each render, so a test reads them after act to get the latest
 * values and callbacks.
 */
let theme: ThemeValue;
let account: SettingsValue;
let switchAccount: () => void;
let finishReading: () => void;
const save = vi.fn(async () => DEFAULT_SETTINGS);

function Probe() {
  theme = useTheme();
  return null;
}

function App({ accountTheme, isRead = true }: { accountTheme?: string; isRead?: boolean }) {
  const [settings, setSettings] = useState<UserSettings>({ ...DEFAULT_SETTINGS, theme: accountTheme });
  const [wasRead, setWasRead] = useState(isRead);
  // Mimics the moment between two accounts: the settings are back at their defaults, but nobody
  // has read the new ones yet. finishReading ends that moment.
  switchAccount = () => {
    setSettings(DEFAULT_SETTINGS);
    setWasRead(false);
  };
  finishReading = () => setWasRead(true);
  account = {
    settings,
    isLoaded: true,
    setSettings,
    // The change is held before the save answers, so a rejected save still leaves the chosen theme
    // in the settings.
    updateSettings: (changes) => {
      setSettings((held) => ({ ...held, theme: String(changes.theme) }));
      return save();
    },
    wasRead,
    unsaved: null,
    takeBack: () => null,
    loadSettings: vi.fn(),
    updateConversationSettings: save,
    updateApiKey: async () => true,
  };
  return (
    <SettingsContext value={account}>
      <ThemeProvider>
        <Probe />
      </ThemeProvider>
    </SettingsContext>
  );
}

const shown = () => [
  document.documentElement.className,
  document.body.className,
  document.querySelector('meta')?.getAttribute('content'),
];

/** Runs the script that the page runs before the application is there. */
const paintFirst = () => new Function(readFileSync('public/first-paint.js', 'utf8'))();

beforeEach(() => {
  localStorage.clear();
  document.documentElement.className = '';
  // A class that is no theme's must survive each change, which is why the expected body classes
  // begin with "own".
  document.body.className = 'own';
  document.head.innerHTML = '<meta name="theme-color" content="#2563eb">';
  fakeSystem(false);
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

describe('the theme', () => {
  it('is the brand until somebody chooses', () => {
    render(<App />);
    expect(shown()).toEqual(['light brand', 'own light brand', '#1B2232']);
    // Brand counts as light, so the first toggle leads to dark. The second leads to light and not
    // back to brand.
    act(() => theme.toggleTheme());
    expect(shown()).toEqual(['dark', 'own dark', '#0f0f0f']);
    expect(localStorage.getItem('theme')).toBe('dark');
    act(() => theme.toggleTheme());
    expect(theme.theme).toBe('light');
  });

  it("starts as the device's and follows the account once its settings arrive", () => {
    localStorage.setItem('theme', 'dark');
    render(<App />);
    expect(theme.isDarkMode).toBe(true);
    // The account's theme changes the page but not the device's key: "theme" stays "dark" in the
    // storage.
    act(() => account.setSettings((held) => ({ ...held, theme: 'light' })));
    expect(shown()).toEqual(['light', 'own light', '#ffffff']);
    expect(localStorage.getItem('theme')).toBe('dark');
  });

  it('does not pass from one account to another that never chose one', () => {
    render(<App />);
    // Saving puts "dark" into the settings too, so the provider now holds it as the account's
    // theme and not just as the device's.
    act(() => theme.setTheme('dark'));
    act(() => switchAccount());
    // The next account may have chosen the same.
    expect(theme.theme).toBe('dark');
    // With the settings read and no theme in them, the provider drops the earlier account's theme,
    // removes both stored keys and falls back to brand.
    act(() => finishReading());
    expect(shown()[0]).toBe('light brand');
    // Nor after a reload.
    expect(localStorage.getItem('theme')).toBeNull();
  });

  it("is the account's from the first paint of the next start, whatever was chosen on the device", () => {
    localStorage.setItem('theme', 'light');
    // The account's "dark" differs from the device's "light", so the provider stores it under a
    // key of its own, which the script before the first paint then prefers.
    render(<App accountTheme="dark" />);
    cleanup();
    document.documentElement.className = '';
    paintFirst();
    expect(document.documentElement.className).toBe('dark');
    // While the settings are unread, the theme kept from the last start still applies.
    render(<App isRead={false} />);
    expect(theme.theme).toBe('dark');
    // The account that signed in meanwhile has never chosen one.
    act(() => finishReading());
    expect(shown()[0]).toBe('light brand');
  });

  it('follows the operating system while it is "system"', () => {
    // Replaces the system set up before each test, to get hold of the function that changes its
    // preference.
    const prefer = fakeSystem(false);
    render(<App accountTheme="system" />);
    expect(theme.effectiveTheme).toBe('light');
    act(() => prefer(true));
    expect(shown()[0]).toBe('dark');
    expect(theme.getThemeDisplayName('system')).toBe('System (Dark)');
  });

  it('stays chosen when it cannot be saved', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    save.mockRejectedValueOnce(new Error('offline'));
    render(<App />);
    // The async act also waits for the rejected save, so that its error is logged before the
    // expectations run.
    await act(async () => theme.setTheme('dark'));
    expect(theme.theme).toBe('dark');
    expect(log).toHaveBeenCalled();
  });
});

// The system prefers dark here, so "system" has to give dark, while null and the unknown "pink"
// both have to give brand. This holds the script and themeRules to the same rules.
it.each([null, 'light', 'dark', 'system', 'brand', 'pink'])('is on the page before the first paint: %s', (stored) => {
  fakeSystem(true);
  if (stored) localStorage.setItem('theme', stored);
  paintFirst();
  const chosen = isThemeName(stored) ? stored : 'brand';
  expect([...document.documentElement.classList]).toEqual(appearanceOf(effectiveThemeOf(chosen, true)).classes);
});
