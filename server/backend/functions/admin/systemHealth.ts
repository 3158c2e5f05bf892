/*
 * Times a database round trip, keeps a short history of the timings and reports them with row
 * counts. The job and the operators' request share `recordLatency`, so a look at the report adds a
 * sample too. The request records first and reads the history afterwards, which puts its own
 * sample into the reply. The other services' probes are constants that say "unconfigured".
 */
import type { DependencyProbe, SystemHealthReport } from '../../../../src/shared/adminReports';
import type { ServerContext } from '../../../context';
import type { Job } from '../../../jobs/job';
import type { ServerFunction } from '../serverFunction';

const HISTORY_LENGTH = 20;

const UNCONFIGURED: DependencyProbe = { configured: false, status: 'unconfigured' };

/** Times one round trip, with any wait for the database's turn, and adds it to the history. */
async function recordLatency({ database, now }: ServerContext): Promise<number> {
  const begin = performance.now();
  await database.asService((sql) => sql.query('select 1'));
  const milliseconds = Math.round((performance.now() - begin) * 10) / 10;
  // Runs after the clock has been read, so storing the sample does not count towards it.
  await database.asService(async (sql) => {
    await sql.query('insert into talvo_mindra.latency_snapshots (recorded_at, milliseconds) values ($1, $2)', [
      now().toISOString(),
      milliseconds,
    ]);
    // The offset skips the 20 newest rows, and the next one is deleted with everything older. With
    // 20 rows or fewer the subquery is null, the comparison matches nothing and no row goes.
    await sql.query(
      `delete from talvo_mindra.latency_snapshots
       where id <= (select id from talvo_mindra.latency_snapshots order by id desc offset $1 limit 1)`,
      [HISTORY_LENGTH],
    );
  });
  return milliseconds;
}

/** Keeps the history going while no operator looks. */
export const latencySnapshots: Job = {
  name: 'latency-snapshot',
  everyMs: 15 * 60_000,
  run: async (context) => void (await recordLatency(context)),
};

export const systemHealth: ServerFunction = async (context): Promise<SystemHealthReport> => {
  const current = await recordLatency(context);
  const app = await context.database.asService(async (sql) => {
    const [vitals = {}] = await sql.query<SystemHealthReport['app']['vitals']>(
      `select (select count(*) from auth.users)::int as users, (select count(*) from talvo_mindra.blocks)::int as blocks,
         (select count(*) from auth.sessions)::int as sessions`,
    );
    const history = await sql.query<{ recorded_at: string; metric_value: number }>(
      'select to_json(recorded_at) as recorded_at, milliseconds as metric_value from talvo_mindra.latency_snapshots order by id',
    );
    // Reached only when the queries have succeeded; a database that fails makes the whole call
    // throw instead.
    return { status: 'healthy', vitals, latency: { current, history } };
  });
  return {
    status: 'healthy',
    app,
    sentry: { ...UNCONFIGURED, unresolvedCount: null },
    infra: { ...UNCONFIGURED, cpu: null },
    uptime: { ...UNCONFIGURED, ratios: [null, null, null] },
  };
};
