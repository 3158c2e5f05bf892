import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../accountCaches';

/**
 * What was edited here while there was no connection, and was changed elsewhere later. The later change stays, and these
 * are shown until somebody has read them.
 */
export const overtakenEdits = createStore<ReadonlyMap<unknown, string>>(() => new Map());

export const forgetOvertaken = (): void => overtakenEdits.setState(new Map(), true);
registerAccountCache(forgetOvertaken);

/** `edited` stands for what was edited: only the last that is said of it is shown. */
export const tellOvertakenChange = (edited: unknown, change: string): void =>
  overtakenEdits.setState((told) => new Map([...told, [edited, change]]), true);

export const tellOvertaken = (edited: unknown, place: string, text: string): void =>
  tellOvertakenChange(edited, `${place}: ${text || 'nothing'}`);
