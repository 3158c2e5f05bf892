/**
 * A save of a page's text, by its window and which of the window's saves it is. The page keeps the last one of each
 * window, the latest first, so everybody knows whose words its text holds. Whoever writes without a name gets one of an
 * unnamed window from the database.
 */
export type SaveName = readonly [window: string, number: number];

/** Windows that have saved longer ago are forgotten. */
const MOST_WINDOWS = 30;

const isSaveName = (value: unknown): value is SaveName =>
  Array.isArray(value) && value.length === 2 && typeof value[0] === 'string' && Number.isSafeInteger(value[1]);

export const readSaveName = (value: unknown): SaveName | null => (isSaveName(value) ? value : null);

/** As a page brings them along, or a row of the table of blocks. */
export const readSaves = (value: unknown): SaveName[] => (Array.isArray(value) ? value.filter(isSaveName) : []);

export const isSameSave = (one: SaveName | null | undefined, other: SaveName | null | undefined): boolean =>
  one?.[0] === other?.[0] && one?.[1] === other?.[1];

/** Which of a window's saves is the last one that the text was made from; 0 for none. */
export const lastSaveOf = (saves: readonly SaveName[], window: string): number =>
  saves.find(([name]) => name === window)?.[1] ?? 0;

export const addSave = (saves: readonly SaveName[], save: SaveName): SaveName[] =>
  [save, ...saves.filter(([window]) => window !== save[0])].slice(0, MOST_WINDOWS);

/** Whether a text was made from one with this latest save. After a backup was restored, it was not. */
export const isMadeFrom = (saves: readonly SaveName[], save: SaveName | null): boolean =>
  !save || lastSaveOf(saves, save[0]) >= save[1] || saves.length >= MOST_WINDOWS;

/** Whether a window that knows the text of the save `from` may replace the stored one: nobody else has written since. */
export const mayReplace = (saves: readonly SaveName[], [window, number]: SaveName, from: SaveName | null): boolean => {
  const latest = saves[0];
  return latest?.[0] === window ? latest[1] < number && isMadeFrom(saves, from) : isSameSave(latest, from);
};
