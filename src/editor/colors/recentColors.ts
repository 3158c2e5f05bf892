import { normalizeEditorHex } from '../../shared/contentColors';

const STORAGE_KEY = 'talvomindra.editor.recent-colors';
const LIMIT = 6;

/** The custom colors last used on this device, newest first. */
export function loadRecentEditorColors(): string[] {
  if (typeof window === 'undefined') return [];
  try {
    const stored: unknown = JSON.parse(window.localStorage.getItem(STORAGE_KEY) ?? '[]');
    if (!Array.isArray(stored)) return [];
    return stored
      .map(normalizeEditorHex)
      .filter((hex) => hex !== null)
      .slice(0, LIMIT);
  } catch {
    return [];
  }
}

export function rememberRecentEditorColor(hex: string, recent: readonly string[]): string[] {
  const next = [hex, ...recent.filter((color) => color !== hex)].slice(0, LIMIT);
  if (typeof window !== 'undefined') {
    try {
      window.localStorage.setItem(STORAGE_KEY, JSON.stringify(next));
    } catch {
      // With full or blocked storage the color still applies; it is only not remembered.
    }
  }
  return next;
}
