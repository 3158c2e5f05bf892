/*
 * Supplies the engine that computes formulas and rollups with what it needs from the database.
 * `computeContext` joins a time, a source of related rows and a way to work through many items in
 * turns, so that one large query does not hold up the others. The source reads with the caller's
 * rights and in slices, each in a call of its own. `withQueriedValues` uses such a context to
 * compute just the columns that a query depends on.
 */
import {
  ColumnError,
  type ComputeContext,
  type RelatedRowSource,
  withComputedValues,
} from '../../../src/database/engine/computed/computeValues';
import { filteredPropertyIds } from '../../../src/database/engine/query/filter';
import { withSystemProperties } from '../../../src/database/engine/rows/rows';
import { normalizeSchemaProperties } from '../../../src/database/engine/values/schema';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { type NamedUser, userNameOf } from '../../../src/shared/userNameOf';
import type { Caller, Database, Sql } from '../../database/database';
import { type Turns, WorkLimitError } from '../../workers/turns';
import { findLineage } from '../pages/blockRecords';
import { listProperties } from './databaseSchemas';
import type { RowQuery } from './rowQuery';
import { readInSlices } from './rowSlices';

/** What the engine reads of a row, and the condition on rows that a database lists. */
export const ROW_COLUMNS = 'id, database_id, properties, created_by, last_edited_by, created_at, updated_at';
/**
 * Most rows may have no such metadata, and comparing null with 'true' gives null, which would drop
 * them; `coalesce` turns it into text that differs from 'true'.
 */
export const IS_LISTED_ROW = `type = 'database_row' and not in_trash and not archived
  and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`;

/** Rows per transaction, so that a save never waits long behind a large query. */
const SLICE = 500;
/** A row can have thousands of links. */
const LINK_SLICE = 5000;

export const readSchema = async (sql: Sql, databaseId: string): Promise<SchemaProperty[]> =>
  withSystemProperties(databaseId, normalizeSchemaProperties(await listProperties(sql, databaseId)));

/** How formulas and rollups are computed for a caller: with their rights, and without holding others up. */
export function computeContext(database: Database, caller: Caller, turns: Turns, time: TimeContext) {
  const context: ComputeContext = {
    source: relatedRowSource(database, caller, turns),
    time,
    mapItems: (items, prepare) =>
      turns.map(items, () => {
        const compute = prepare();
        return (item) => turns.hold(compute(item));
      }),
  };
  return context;
}

/** For rows that are only shown: a column that is too much work says so in its cells, so that it can be corrected. */
export function withLimitsAsErrors({ mapItems, ...context }: ComputeContext): ComputeContext {
  // Without `mapItems` there is no limited work to catch errors from, so the context is returned
  // unchanged.
  if (!mapItems) return context;
  return {
    ...context,
    mapItems: (items, prepare) =>
      mapItems(items, prepare).catch((error) => {
        // Only a reached work limit becomes an error of the column. Any other failure is thrown on
        // as it was.
        throw error instanceof WorkLimitError ? new ColumnError(error.message) : error;
      }),
  };
}

interface Link {
  from_page_id: string;
  to_page_id: string;
  created_time: string;
}

function relatedRowSource(database: Database, caller: Caller, turns: Turns): RelatedRowSource {
  const run = <Result>(work: (sql: Sql) => Promise<Result>) => database.asUser(caller, work);
  let profile: Promise<NamedUser | undefined> | undefined;
  const readProfile = async () => {
    const own = 'select username, email from talvo_mindra.profiles where id = auth.uid()';
    return (await run((sql) => sql.query<NamedUser>(own)))[0];
  };
  return {
    async userNames() {
      // The promise is stored before it is awaited, so calls that overlap share one query.
      profile ??= readProfile();
      const user = await profile;
      // Only the caller's own profile is read, so for other users `userNameOf` gets just the id.
      return (userId) => userNameOf(userId, userId === caller.userId ? user : null);
    },
    schemaOf: (databaseId) => run((sql) => readSchema(sql, databaseId)),
    async hasDatabase(databaseId) {
      const lineage = await run((sql) => findLineage(sql, databaseId));
      // `every` is true for an empty list, so the length is checked first: a database that is not
      // found does not count as present. One inside a trashed page does not count either.
      return lineage.length > 0 && lineage.every(({ in_trash }) => !in_trash);
    },

    // Maps the id of each row that has links to its linked rows. A row without links has no entry,
    // while one whose targets are all unlisted or unreadable has an empty list.
    async linkedRows(relation, rows) {
      const byRow = new Map<string, DatabaseRow[]>();
      const targets = new Map<string, DatabaseRow>();
      // Continues after the last link that was read, by row and time, instead of skipping a number
      // of links. The first read of a slice starts from an empty id and the earliest possible
      // time.
      const readLinks = (rowIds: string[], after: Link | undefined) =>
        run((sql) =>
          sql.query<Link>(
            `select from_page_id, to_page_id, created_time from talvo_mindra.relation_links
             where from_page_id = any($2::text[])
               and relation_id in (select id from talvo_mindra.relations where from_property_id = $1)
               and (from_page_id, created_time) > ($3, $4::timestamptz)
             order by from_page_id, created_time limit ${LINK_SLICE}`,
            [relation.property_id, rowIds, after?.from_page_id ?? '', after?.created_time ?? '-infinity'],
          ),
        );
      const readTargets = (sql: Sql, ids: string[]) =>
        sql.query<DatabaseRow>(
          `select ${ROW_COLUMNS} from talvo_mindra.blocks where id = any($1::text[]) and ${IS_LISTED_ROW}`,
          [ids],
        );
      for (const slice of chunksOf(rows, SLICE)) {
        const rowIds = slice.map(({ id }) => id);
        let links: Link[] = [];
        // A full page may have more behind it. With 12,000 links the reads give 5000, 5000 and
        // 2000, and the short one ends the loop; with exactly 5000, a second, empty read does.
        do {
          links = await readLinks(rowIds, links.at(-1));
          // `targets` is kept across pages and slices, so a row that many others link to is
          // fetched once and shared between their lists.
          const unread = new Set(links.map(({ to_page_id }) => to_page_id).filter((id) => !targets.has(id)));
          await readInSlices([...unread], { database, caller }, readTargets, (found) => {
            for (const row of turns.hold(found)) targets.set(row.id, row);
          });
          for (const { from_page_id, to_page_id } of links) {
            const target = targets.get(to_page_id);
            const linked = byRow.get(from_page_id) ?? [];
            if (target) linked.push(target);
            byRow.set(from_page_id, linked);
          }
        } while (links.length === LINK_SLICE);
      }
      // The links were read from oldest to newest, so this puts the newest first. It has to wait
      // until all pages are in, because one row's links can spread over several.
      for (const linked of byRow.values()) linked.reverse();
      return byRow;
    },
  };
}

/** The rows with the computed columns that a query filters, sorts or groups by. Other columns wait for the page. */
export function withQueriedValues(
  rows: readonly DatabaseRow[],
  { filters, sorts, groups }: RowQuery,
  schema: readonly SchemaProperty[],
  context: ComputeContext,
): Promise<readonly DatabaseRow[]> {
  // `sorts` may be something other than a list and then counts as empty. Entries can name their
  // column as `property_id` or `property`.
  const orders = [...(Array.isArray(sorts) ? sorts : []), ...groups].map(asRecord);
  const ids = new Set([...filteredPropertyIds(filters), ...orders.map((entry) => entry.property_id || entry.property)]);
  // Going through the schema leaves out ids without a column and takes a column once, even if it
  // is both filtered and sorted by.
  const wanted = schema.filter(({ property_id }) => ids.has(property_id));
  return withComputedValues(rows, wanted, schema, context);
}
