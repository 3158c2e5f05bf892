import type { JsonRecord } from '../../shared/json';

export interface SettingsWriterParts {
  /** Changes the stored record in one step, given its newest form. */
  update: (change: (stored: JsonRecord) => JsonRecord) => Promise<unknown>;
  /** What the screens show now. */
  current: () => JsonRecord;
}

export const pick = (record: JsonRecord, keys: Iterable<string>): JsonRecord =>
  Object.fromEntries([...keys].map((key) => [key, record[key]]));

/**
 * The one writer of a user's settings. Changes made while a write is under way travel together in the next one, and
 * each write lays them over the newest stored record, which the recorder and other devices change as well.
 */
export function createSettingsWriter({ update, current }: SettingsWriterParts) {
  let unsaved = new Set<string>();
  let writing = new Set<string>();
  let lastWrite: Promise<unknown> = Promise.resolve();
  let nextWrite: Promise<void> | null = null;

  const write = async () => {
    nextWrite = null;
    const keys = unsaved;
    unsaved = new Set();
    writing = keys;
    try {
      await update((stored) => ({ ...stored, ...pick(current(), keys) }));
    } catch (error) {
      // They stay on screen, so a later write takes them along.
      unsaved = new Set([...keys, ...unsaved]);
      throw error;
    } finally {
      writing = new Set();
    }
  };

  return {
    /** Resolves when these keys of the current settings are stored. */
    save(keys: Iterable<string>): Promise<void> {
      for (const key of keys) unsaved.add(key);
      if (!nextWrite) {
        nextWrite = lastWrite.then(write);
        lastWrite = nextWrite.catch(() => {});
      }
      return nextWrite;
    },
    /** The keys that are shown and not stored yet. */
    unsaved: (): ReadonlySet<string> => new Set([...writing, ...unsaved]),
  };
}
