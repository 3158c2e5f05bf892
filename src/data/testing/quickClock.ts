import type { AutosaveClock } from '../autosave/autosaveQueue';

/** A clock for the autosave queue that runs several times faster than the real one. */
export const quickClock = (times: number): AutosaveClock => ({
  now: () => performance.now() * times,
  after: (milliseconds, run) => {
    const timer = setTimeout(run, milliseconds / times);
    return () => clearTimeout(timer);
  },
});
