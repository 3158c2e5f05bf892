import { registerAccountCache } from '../accountCaches';

let held: (() => void)[] | null = null;
registerAccountCache(() => {
  held = null;
});

export const areLiveChangesPaused = (): boolean => held !== null;

/** Every live feed passes on through this what others change. */
export function deliverLiveChange(deliver: () => void): void {
  if (held) held.push(deliver);
  else deliver();
}

/**
 * Call before signing out: screens answer a change by reading more, which the server refuses once the session has ended.
 * The returned function delivers what came meanwhile, for somebody who could not sign out.
 */
export function pauseLiveChanges(): () => void {
  held ??= [];
  return () => {
    const late = held ?? [];
    held = null;
    for (const deliver of late) deliver();
  };
}
