/*
 * Exports a saved chart view as an SVG or PNG image. The database, the view and the requested rows
 * are read together with the caller's rights; then the rows are filtered by access, grouped into a
 * series and drawn as SVG. A PNG is made from that same SVG in a worker, so both formats show the
 * same chart.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { MAX_CHART_GROUPS } from '../../../src/database/engine/layouts/chartDrawing';
import { renderChartSvg } from '../../../src/database/engine/layouts/chartImage';
import {
  buildChartSeries,
  MAX_EXPORTED_CHART_ROWS,
  readChartSettings,
} from '../../../src/database/engine/layouts/charts';
import { normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import { runInWorker } from '../../workers/runInWorker';
import { type ApiEnv, ApiFailure } from '../frame';
import { parseBody } from '../parseBody';
import { readDatabase } from './databaseQuery';
import type rasterizeSvg from './rasterizeSvg.worker';
import { compileRowFilter, parseRowQuery } from './rowQuery';

const ExportRequest = z.object({
  databaseId: z.string().min(1),
  viewId: z.string().min(1),
  rowIds: z.array(z.string()).max(MAX_EXPORTED_CHART_ROWS),
  format: z.enum(['png', 'svg']),
  timeZone: z.string().optional(),
});

const PNG_TIMEOUT_MS = 30_000;

/** Draws a saved chart view over the given rows, as far as the caller may read them. */
export function chartExport(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.post('/v1/database-query/chart-export', async (c) => {
    const caller = c.get('caller');
    const { databaseId, viewId, rowIds, format, timeZone } = await parseBody(c, ExportRequest);
    const { schema, access, view, rows } = await context.database.asUser(caller, async (sql) => {
      const database = await readDatabase(sql, databaseId);
      // The view has to belong to this very database and be a chart. Otherwise `view` is
      // undefined, which is reported only after the right to export is checked.
      const [view] = await sql.query<{ name: string; format: unknown }>(
        `select name, format from talvo_mindra.database_views where id = $1 and database_id = $2 and view_type = 'chart'`,
        [viewId, databaseId],
      );
      // Ids of trashed or archived rows, or of rows in other databases, drop out without an error.
      // `array_position` keeps the order of the request: for the ids b, a the rows come back as b,
      // a.
      const rows = await sql.query<DatabaseRow>(
        `select id, properties, created_by from talvo_mindra.blocks
         where database_id = $1 and type = 'database_row' and not in_trash and not archived and id = any($2::text[])
         order by array_position($2::text[], id)`,
        [databaseId, rowIds],
      );
      return { ...database, view, rows };
    });
    if (!normalizeDatabaseAccessConfig(access, schema).can_export) {
      throw new ApiFailure(403, 'Export is disabled for this database.', 'forbidden');
    }
    if (!view) throw new ApiFailure(404, 'This chart view does not exist.', 'not_found');

    const query = parseRowQuery({ timeZone }, context.now());
    // Filtering comes before the series is built, so that a hidden row adds nothing to the totals
    // either.
    const visible = rows.filter(compileRowFilter(query, { schema, access, userId: caller.userId }));
    const settings = readChartSettings(asRecord(view.format), schema);
    // `limit` stands after the spread and so wins over one in the settings.
    const series = buildChartSeries(
      visible,
      settings.groupProperty,
      { ...settings, limit: MAX_CHART_GROUPS },
      query.time,
    );
    const svg = renderChartSvg(view.name, series, settings);

    if (format === 'svg') return c.body(svg, 200, { 'Content-Type': 'image/svg+xml; charset=utf-8' });
    // Only a PNG needs the worker, as the SVG has been returned by now. Drawing may take 30
    // seconds at most.
    const png = await runInWorker<typeof rasterizeSvg>('rasterizeSvg', [svg], {
      userId: caller.userId,
      timeoutMs: PNG_TIMEOUT_MS,
    });
    return c.body(new Uint8Array(png), 200, { 'Content-Type': 'image/png' });
  });

  return api;
}
