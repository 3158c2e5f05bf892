import type { Job } from './job';

/** How many notes one transaction deletes, so that no save waits long for it. */
const SLICE = 5000;

const DAY_MS = 24 * 3_600_000;

/** What is noted of changes, when, and for how long somebody may need it. */
const NOTES = [
  // Whoever sends a request again does so soon.
  { table: 'named_changes', time: 'noted_at', keptMs: DAY_MS },
  // A device can be without a connection for as long as its window stays open.
  { table: 'changed_parts', time: 'changed_at', keptMs: 30 * DAY_MS },
];

export const forgetChanges: Job = {
  name: 'forget-changes',
  everyMs: 3_600_000,
  async run({ database, now }, { signal }) {
    for (const { table, time, keptMs } of NOTES) {
      const latest = new Date(now().getTime() - keptMs).toISOString();
      for (let count = SLICE; count === SLICE; ) {
        signal.throwIfAborted();
        const forgotten = await database.asService((sql) =>
          sql.query(
            `delete from talvo_mindra.${table} where ctid = any(array(
               select ctid from talvo_mindra.${table} where ${time} < $1 limit ${SLICE})) returning 1`,
            [latest],
          ),
        );
        count = forgotten.length;
      }
    }
  },
};
