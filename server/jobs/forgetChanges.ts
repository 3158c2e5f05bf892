import type { Job } from './job';

/** How many names one transaction deletes, so that no save waits long for it. */
const SLICE = 5000;

/** Whoever sends a request again does so soon: after a day, nobody needs the names of changes any more. */
export const forgetChanges: Job = {
  name: 'forget-changes',
  everyMs: 3_600_000,
  async run({ database, now }, { signal }) {
    const latest = new Date(now().getTime() - 24 * 3_600_000).toISOString();
    for (let count = SLICE; count === SLICE; ) {
      signal.throwIfAborted();
      const forgotten = await database.asService((sql) =>
        sql.query(
          `delete from talvo_mindra.named_changes where ctid = any(array(
             select ctid from talvo_mindra.named_changes where noted_at < $1 limit ${SLICE})) returning 1`,
          [latest],
        ),
      );
      count = forgotten.length;
    }
  },
};
