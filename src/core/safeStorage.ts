/** Key-value storage of the browser that works on when the browser refuses it. */
export interface SafeStorage {
  getText(key: string): string | null;
  /** Tells whether the value is stored. */
  setText(key: string, value: string): boolean;
  /** The parsed value; null when there is none or it cannot be read. */
  getJson(key: string): unknown;
  setJson(key: string, value: unknown): boolean;
  remove(key: string): void;
}

function createSafeStorage(open: () => Storage): SafeStorage {
  const attempt = <T>(work: () => T, fallback: T): T => {
    try {
      return work();
    } catch {
      return fallback;
    }
  };
  const getText = (key: string) => attempt(() => open().getItem(key), null);
  const setText = (key: string, value: string) =>
    attempt(() => {
      open().setItem(key, value);
      return true;
    }, false);
  return {
    getText,
    setText,
    getJson: (key) => attempt(() => JSON.parse(getText(key) ?? 'null'), null),
    setJson: (key, value) => setText(key, JSON.stringify(value)),
    remove: (key) => attempt(() => open().removeItem(key), undefined),
  };
}

/** Kept on this device. */
export const localStore = createSafeStorage(() => window.localStorage);
/** Kept for this tab. */
export const tabStore = createSafeStorage(() => window.sessionStorage);
