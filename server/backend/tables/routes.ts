/*
 * Answers HTTP requests on tables and procedures with SQL statements built from the catalog. The
 * middleware first settles who is asking and which schema is meant; a handler then parses the
 * query, has a statement built, and runs it through `run` or `read`, which pick the rights of the
 * user or of a visitor. Refusals are thrown from anywhere as errors, which undoes an open
 * transaction, and the error handler gives them their form. Writes of many blocks leave this path
 * and are deleted in slices.
 */
import { type Context, Hono } from 'hono';
import { currentTime, DELETE_SLICE, deleteBlocks, isLargeDeletion } from '../../api/pages/deleteBlocks';
import { HOME_REFUSAL, IS_HOME } from '../../api/pages/home';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { bearerToken, MEGABYTE, readJson, setBodyLimit } from '../../http/body';
import { withChange } from '../../http/changes';
import { hasLeft } from '../../http/closing';
import type { Catalog, Table } from './catalog';
import { TableFailure, tableFailure } from './failure';
import {
  callStatement,
  deleteStatement,
  findProcedure,
  insertStatement,
  readStatement,
  type Statement,
  updateStatement,
} from './statements';
import { type Request, readRequest } from './syntax';
import { checkCall, checkFilter, checkRowCount, givesWay, SAVING_PROCEDURE, tooManyRows } from './writeLimits';
import { insertedRows, updatedRows } from './writtenRows';

/**
 * The first one applies when a request names none.
 */
export const OPEN_SCHEMAS = ['talvo_mindra', 'shared'] as const;
/** Room for the longest page, with its quotation marks escaped. */
const MAX_BODY_BYTES = 48 * MEGABYTE;
/** For the same reason as the limit of rows in one request, and plenty for that many rows. */
const MAX_BODY_VALUES = 200_000;
/**
 * A client that accepts this type wants one object instead of a list.
 */
const ONE_ROW = 'application/vnd.pgrst.object+json';

type Env = { Variables: { caller: Caller | null; schema: string } };
/**
 * The row that a statement built for a reply yields: the rows as JSON text, their count, and the
 * count without the limit if it was requested.
 */
type Outcome = { body: string | null; found: number; total?: number; isTooLarge?: boolean };
interface WriteOptions {
  /** Runs before a statement, in its transaction, and throws to refuse it. */
  check?: (sql: Sql) => Promise<void>;
  givesWay?: boolean;
  isSave?: boolean;
}

/** Tables and procedures at `/rest/v1`, each request with exactly the rights of whoever sends it. */
export function tableRoutes(context: ServerContext, catalog: Catalog): Hono<Env> {
  const { database, sessions, log } = context;
  const routes = new Hono<Env>();

  routes.onError((error, c) => {
    const failure = tableFailure(error, c.get('caller') !== null);
    // Only errors without a known form are logged. The client gets a general message for them, so
    // nothing internal leaks into the reply.
    if (!failure) log.error(`${c.req.method} ${c.req.path} failed`, error);
    const { status, code, message, details, hint } =
      failure ?? new TableFailure(500, 'XX000', 'Something went wrong on the server.');
    return c.json({ code, details, hint, message }, status);
  });

  routes.use(async (c, next) => {
    const token = bearerToken(c);
    // Signed out, the client sends the public key of the application in place of a token.
    const visitor = !token || token === c.req.header('apikey');
    // Null also stands for a token that leads to nobody. The check below needs `visitor` to tell
    // this from a request without a token.
    const caller = visitor ? null : await sessions.callerOf(token);
    c.set('caller', caller && withChange(c, caller));
    // A token that no longer counts is refused, not treated as a visit: otherwise the client would
    // get a visitor's view of the data and take it for its own.
    if (!visitor && !caller) throw new TableFailure(401, 'PGRST301', 'JWT expired or invalid');
    // Has to happen before a handler reads the body. Visitors keep the limit that applies
    // otherwise.
    if (caller) setBodyLimit(c, MAX_BODY_BYTES, MAX_BODY_VALUES);
    const reading = c.req.method === 'GET' || c.req.method === 'HEAD';
    // Reading requests name their schema in one header and writing ones in another, as PostgREST
    // has it.
    const schema = c.req.header(reading ? 'Accept-Profile' : 'Content-Profile') ?? OPEN_SCHEMAS[0];
    if (!OPEN_SCHEMAS.some((open) => open === schema)) {
      throw new TableFailure(406, 'PGRST106', `Invalid schema: ${schema}`);
    }
    c.set('schema', schema);
    await next();
  });

  const run = <T>(
    c: Context<Env>,
    { check, givesWay, isSave = true }: WriteOptions,
    work: (sql: Sql) => Promise<T>,
    onRepeat?: (sql: Sql) => Promise<T>,
  ) => {
    // Read at the time of the call, because a handler may have replaced the caller by then, as the
    // one for changes does for the trash.
    const caller = c.get('caller');
    if (!caller) return database.asVisitor(work);
    const checked = async (sql: Sql) => {
      await check?.(sql);
      return work(sql);
    };
    return database.asUser(caller, checked, { isSave, givesWay, onRepeat });
  };

  /** The client decides what reading costs, so it must not keep others waiting. */
  const read = <T>(c: Context<Env>, work: (sql: Sql) => Promise<T>) => {
    const caller = c.get('caller');
    // Once the client has gone, nobody needs the result any more.
    const options = { givesWay: true, isWanted: () => !hasLeft(c) };
    return caller ? database.asUser(caller, work, options) : database.asVisitor(work, options);
  };

  const tableOf = (c: Context<Env, '/:table'>): Table => {
    const name = c.req.param('table');
    const table = catalog.table(c.get('schema'), name);
    if (table) return table;
    throw new TableFailure(
      404,
      'PGRST205',
      `Could not find the table '${c.get('schema')}.${name}' in the schema cache`,
    );
  };

  // Parses anew at each call, so a handler may add conditions to its own copy.
  const requestOf = (c: Context) => readRequest(new URL(c.req.url).searchParams);
  // The header lists wishes separated by commas, and one counts only if it matches as a whole:
  // `return=representation, count=exact` contains two.
  const prefers = (c: Context, wish: string) =>
    (c.req.header('Prefer') ?? '').split(',').some((given) => given.trim() === wish);

  /** Runs a statement and returns its rows as JSON text. If exactly one row was requested, any other count rolls back. */
  const ask =
    (c: Context, { text, params }: Statement) =>
    async (sql: Sql): Promise<Outcome> => {
      // The statements count and collect their rows, so they give one row even when nothing was
      // found. None at all is an error of the server.
      const [outcome] = await sql.query<Outcome>(text, params);
      if (!outcome) throw new Error('The statement gave no result.');
      if (outcome.isTooLarge) {
        throw new TableFailure(
          413,
          'too_large',
          'These rows are too large for one reply. Ask for fewer rows or columns.',
        );
      }
      // No row fails just as two do. Thrown inside the transaction, it also takes back a write.
      if (c.req.header('Accept') === ONE_ROW && outcome.found !== 1) {
        throw new TableFailure(
          406,
          'PGRST116',
          'Cannot coerce the result to a single JSON object',
          `The result contains ${outcome.found} rows`,
        );
      }
      return outcome;
    };

  const reply = (c: Context, { body, found, total }: Outcome, offset: number, status: 200 | 201) => {
    const one = c.req.header('Accept') === ONE_ROW;
    // The last place counts too: 5 rows from offset 20 are `20-24`. Without rows there is no
    // range, only an asterisk.
    const range = found > 0 ? `${offset}-${offset + found - 1}` : '*';
    // For a single object the brackets of the list are cut off, so `[{"id":1}]` becomes
    // `{"id":1}`. This holds because `ask` has let exactly one row through.
    return c.body(one ? (body ?? '').slice(1, -1) : (body ?? ''), status, {
      'Content-Type': `${one ? ONE_ROW : 'application/json'}; charset=utf-8`,
      'Content-Range': `${range}/${total ?? '*'}`,
    });
  };

  /** `written` finds the rows for whoever sends the request again. */
  const write = async (
    c: Context<Env, '/:table'>,
    statement: Statement,
    returned: boolean,
    status: 200 | 201,
    written: Request | null,
    options: WriteOptions = {},
  ) => {
    if (returned) {
      // A repeated request must not write twice, yet its reply needs the rows, so they are read
      // instead.
      const onRepeat = written ? ask(c, readStatement(catalog, tableOf(c), written, false)) : undefined;
      return reply(c, await run(c, options, ask(c, statement), onRepeat), 0, status);
    }
    const change = (sql: Sql) => sql.query(statement.text, statement.params, { isAskedFor: true });
    // Nothing is sent back here, so a repetition has nothing to look up.
    await run(c, options, change, async () => []);
    // Without rows in the reply, a 200 becomes 204, which stands for an empty body.
    return c.body(null, status === 201 ? 201 : 204);
  };

  routes.on(['GET', 'POST'], '/rpc/:name', async (c) => {
    // In the address every value is a text; the statement casts it to the type of its argument.
    const values =
      c.req.method === 'GET' ? Object.fromEntries(new URL(c.req.url).searchParams) : recordOf(await readJson(c));
    const name = c.req.param('name');
    // The names of the given arguments choose among overloads, so an unknown or missing one ends
    // in a 404 before the database is asked.
    const procedure = findProcedure(catalog.procedures(c.get('schema'), name), name, Object.keys(values));
    const { text, params } = callStatement(procedure, values);
    const check = (sql: Sql) => checkCall(sql, name, values, params);
    // One procedure counts as saving. The others give way, since what they cost is not known here.
    const isSave = name === SAVING_PROCEDURE;
    const [row] = await run(c, { check, isSave, givesWay: !isSave }, (sql) =>
      sql.query<{ body: string | null }>(text, params),
    );
    if (procedure.returnsNothing) return c.body(null, 204);
    // A procedure that returns SQL null gives no text at all, and an empty body would not be JSON.
    return c.body(row?.body ?? 'null', 200, { 'Content-Type': 'application/json; charset=utf-8' });
  });

  routes.get('/:table', async (c) => {
    const request = requestOf(c);
    const counted = prefers(c, 'count=exact');
    const statement = readStatement(catalog, tableOf(c), request, counted);
    return reply(c, await read(c, ask(c, statement)), request.offset, 200);
  });

  routes.post('/:table', async (c) => {
    const body = await readJson(c);
    // Counted before the rows are copied and built into a statement.
    if (Array.isArray(body)) checkRowCount(body.length);
    const rows = (Array.isArray(body) ? body : [body]).map(recordOf);
    const returned = prefers(c, 'return=representation');
    const merge = prefers(c, 'resolution=merge-duplicates');
    // Quotation marks around a name are dropped: `"user_id", name` gives `user_id` and `name`.
    // Without the parameter, the statement falls back to the primary key.
    const columns = c.req
      .query('on_conflict')
      ?.split(',')
      .map((name) => name.trim().replace(/^"(.*)"$/, '$1'));
    const [table, request] = [tableOf(c), requestOf(c)];
    const statement = insertStatement(catalog, table, request, {
      rows,
      onConflict: merge || prefers(c, 'resolution=ignore-duplicates') ? { columns: columns ?? [], merge } : null,
      defaults: prefers(c, 'missing=default'),
      returned,
    });
    // An empty list must not reach the database: without columns, the statement would be `default
    // values` and insert a row. It comes after the statement is built, so an unknown table is
    // still refused.
    if (rows.length === 0) return c.json([], 201);
    const written = insertedRows(request, rows, table, columns);
    return write(c, statement, returned, 201, written, { givesWay: givesWay(table, request) });
  });

  routes.patch('/:table', async (c) => {
    const values = recordOf(await readJson(c));
    const request = requestOf(c);
    const returned = prefers(c, 'return=representation');
    // Without a condition the statement would change every row that the sender may change.
    if (request.conditions.length === 0) throw new TableFailure(400, '21000', 'UPDATE requires a WHERE clause');
    // An `update` with nothing to set is not valid SQL, so this answers as if no row had matched.
    if (Object.keys(values).length === 0) return returned ? c.json([]) : c.body(null, 204);
    const table = tableOf(c);
    const caller = c.get('caller');
    if (caller && movesToTrash(table, values)) {
      // Has to come before `write`, which takes the caller from the context.
      c.set('caller', { ...caller, onlyDeletes: true });
      // Rows that are in the trash would be written again, and use up the last room for nothing.
      if (!context.disk.hasRoom('user')) {
        // Goes through the parser to get the same form as a condition of the client, and must be
        // added before the statement is built from the request.
        request.conditions.push(...readRequest(new URLSearchParams('in_trash=is.false')).conditions);
      }
    }
    const statement = updateStatement(catalog, table, request, values, returned);
    return write(c, statement, returned, 200, updatedRows(request, values), {
      check: (sql) => checkFilter(sql, catalog, table, request, { written: statement.params }),
      givesWay: givesWay(table, request),
    });
  });

  routes.delete('/:table', async (c) => {
    const request = requestOf(c);
    const returned = prefers(c, 'return=representation');
    if (request.conditions.length === 0) throw new TableFailure(400, '21000', 'DELETE requires a WHERE clause');
    const table = tableOf(c);
    const statement = deleteStatement(catalog, table, request, returned);
    const caller = c.get('caller');
    // Only blocks deleted by a signed-in user may need slices; everything else is one statement
    // with its check.
    if (!caller || table.name !== 'blocks') {
      return write(c, statement, returned, 200, request, {
        check: (sql) => checkFilter(sql, catalog, table, request, { withDependents: true }),
        givesWay: givesWay(table, request),
      });
    }
    const many = await findLargeDeletion(caller, table, request);
    // Few enough to be deleted at once, by the statement that is already built.
    if (!many) return write(c, statement, returned, 200, request);
    // Deleted a slice at a time, the blocks cannot be sent back as the result of one statement.
    if (returned) throw tooManyRows(DELETE_SLICE - 1);
    // Uses the ids found before, in transactions of their own, together with the time at which
    // they were found.
    await deleteBlocks(database, caller, many.ids, many);
    return c.body(null, 204);
  });

  /** The ids of the blocks to delete, when one statement would hold up everybody else. */
  function findLargeDeletion(caller: Caller, table: Table, { conditions }: Request) {
    // Takes over the conditions alone and selects nothing but the ids, so columns that the client
    // wants back are not read here.
    const request = { ...readRequest(new URLSearchParams('select=id')), conditions };
    const { text, params } = readStatement(catalog, table, request, false);
    const find = async (sql: Sql) => {
      const [found] = await sql.query<Outcome>(text, params);
      const ids: string[] = JSON.parse(found?.body ?? '[]').map((row: { id: string }) => row.id);
      // Looked up before anything is deleted, so one such block among many refuses the whole
      // request, even when it is small.
      const homes = await sql.query(`select from talvo_mindra.blocks where id = any($1::text[]) and ${IS_HOME}`, [ids]);
      if (homes.length > 0) throw new TableFailure(400, 'home_database', HOME_REFUSAL);
      // Null sends the request back to the single statement. The time is read in the same
      // transaction as the ids, so the two belong together.
      return (await isLargeDeletion(sql, ids)) ? { ids, since: await currentTime(sql) } : null;
    };
    return database.asUser(caller, find, { givesWay: true });
  }

  return routes;
}

/** Whether rows only go to the trash, with the time and the person that the client sends along. */
function movesToTrash({ name }: Table, { in_trash, updated_at, last_edited_by, ...others }: Record<string, unknown>) {
  // Any other column makes it an ordinary change: `in_trash` with `updated_at` passes, `in_trash`
  // with a title does not.
  return name === 'blocks' && in_trash === true && Object.keys(others).length === 0;
}

function recordOf(value: unknown): Record<string, unknown> {
  // Lists and null are objects to `typeof` as well, so both are excluded by name. The copy keeps
  // the parsed body apart from the row.
  if (typeof value === 'object' && value !== null && !Array.isArray(value)) return { ...value };
  throw new TableFailure(400, 'PGRST102', 'All object keys must match', 'A row is a JSON object.');
}
