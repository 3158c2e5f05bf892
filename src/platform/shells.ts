/** What the shells put on the window before the page starts. */
interface ShellWindow {
  __TAURI_INTERNALS__?: unknown;
  Capacitor?: {
    isNativePlatform?: () => boolean;
    getPlatform?: () => string;
    convertFileSrc?: (path: string) => string;
  };
}

const shellWindow = (): (ShellWindow & Pick<Window, 'location'>) | null =>
  typeof window === 'undefined' ? null : window;

/** Whether the page runs in the desktop shell's window. */
export function isDesktopShell(): boolean {
  const page = shellWindow();
  return page !== null && (page.__TAURI_INTERNALS__ !== undefined || page.location.protocol === 'tauri:');
}

/** Whether the page runs in the mobile shell. */
export function isMobileNativeShell(): boolean {
  return !isDesktopShell() && shellWindow()?.Capacitor?.isNativePlatform?.() === true;
}

/** Whether the page runs in either shell, and not in a browser. */
export const isInShell = (): boolean => isDesktopShell() || isMobileNativeShell();

/** The phone's system, or null outside the mobile shell. */
export function mobilePlatform(): 'android' | 'ios' | null {
  if (!isMobileNativeShell()) return null;
  return shellWindow()?.Capacitor?.getPlatform?.() === 'ios' ? 'ios' : 'android';
}

/** An address at which the page can read a file of the phone; null where the shell offers none. */
export function convertFileSrc(path: string): string | null {
  return shellWindow()?.Capacitor?.convertFileSrc?.(path) ?? null;
}
