/** Above this much log, a killed server would take seconds longer to start. */
const LOG_BYTES = 32 * 2 ** 20;
/** Where room is short, a log that is done with is written over instead of growing. */
const SHORT_LOG_BYTES = 2 ** 20;

/** Long texts lie outside their table, in pieces of 2 kB. A few deleted pages can leave 100 MB of them behind. */
const LONG_TEXT_PIECES = 5000;
/** Where room is short, a megabyte counts. */
const FEW_PIECES = 500;

interface Engine {
  query<Row extends object>(text: string): Promise<{ rows: Row[] }>;
}

/**
 * What a PostgreSQL server does in the background and an embedded one leaves to us: shorten the log, reuse the space
 * of old row versions, and keep the planner's statistics. Says whether the log was shortened.
 */
export async function runMaintenance(engine: Engine, isDiskShort = false): Promise<boolean> {
  const worn = await engine.query<{ name: string }>(
    `select relid::regclass::text as name from pg_stat_user_tables
     where n_dead_tup > 200 + 0.2 * n_live_tup or n_mod_since_analyze > 200 + 0.2 * n_live_tup`,
  );
  for (const { name } of worn.rows) await engine.query(`vacuum (analyze) ${name}`);
  // What was deleted before the last start is not counted, so a short disk has all long texts looked through once.
  const leftovers = await engine.query<{ name: string }>(
    `select relid::regclass::text as name from pg_stat_all_tables
     where schemaname = 'pg_toast' and ${
       isDiskShort
         ? `(n_dead_tup > ${FEW_PIECES} or last_vacuum is null and pg_relation_size(relid) > ${FEW_PIECES} * 2048)`
         : `n_dead_tup > ${LONG_TEXT_PIECES} + 0.2 * n_live_tup`
     }`,
  );
  for (const { name } of leftovers.rows) await engine.query(`vacuum ${name}`);
  const log = await engine.query<{ bytes: number }>(
    'select pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn)::float8 as bytes from pg_control_checkpoint()',
  );
  if ((log.rows[0]?.bytes ?? 0) < (isDiskShort ? SHORT_LOG_BYTES : LOG_BYTES)) return false;
  await engine.query('checkpoint');
  return true;
}

/**
 * The room inside the files of long texts that deleted ones have left. Files become shorter only where their end is
 * free, but new texts go into the gaps.
 */
export async function findReusableBytes(engine: Engine): Promise<number> {
  const room = await engine.query<{ bytes: number | null }>(
    `select sum(greatest(0, relpages * 8192.0 - greatest(0, reltuples) * 2048))::float8 as bytes
     from pg_class where relkind = 't'`,
  );
  return room.rows[0]?.bytes ?? 0;
}
