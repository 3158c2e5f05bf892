import { quicklySearched, toRegularExpression } from '../../database/longTexts';
import { MEGABYTE } from '../../http/body';
import { checkJsonShape, MAX_PAGE_BYTES } from '../../http/jsonShape';
import { type Catalog, type Column, type Link, nameOf, type Procedure, quote, type Table } from './catalog';
import { TableFailure } from './failure';
import { type Condition, type Field, isPattern, type Operator, type Order, type Path, type Request } from './syntax';

export interface Statement {
  text: string;
  params: unknown[];
}

const COMPARISONS: Partial<Record<Operator, string>> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  cs: '@>',
  cd: '<@',
};
const STATES = new Set(['null', 'not_null', 'true', 'false', 'unknown']);

/** The parts of a pattern: signs for one or more characters, escaped characters, and plain text. */
const PATTERN_PARTS = /%|_|\\(.)|[^%_\\]+/gs;

/** The same pattern as a regular expression, and the longest part that is compared with each place of a text. */
function readPattern(pattern: string): { expression: string; longest: number } {
  let expression = '^';
  let [longest, length] = [0, 0];
  for (const [part, escaped = part] of pattern.matchAll(PATTERN_PARTS)) {
    length = part === '%' ? 0 : length + escaped.length;
    longest = Math.max(longest, length);
    expression += part === '%' ? '.*' : part === '_' ? '.' : toRegularExpression(escaped);
  }
  return { expression: `${expression}$`, longest };
}

/** The rows of a table, or of something that looks like one, under a short name. */
interface Source {
  table: Table;
  alias: string;
  /** Many rows of the table above may lead to each of these. */
  isShared?: boolean;
}

interface Connection {
  link: Link;
  /** Whether the asking table holds the foreign key, so that there is at most one linked row. */
  single: boolean;
  table: Table;
}

interface RowOptions {
  /** A condition besides those of the request. */
  and?: string;
  from?: string;
  /** Gives the length of each row's values instead of the values. */
  onlySize?: boolean;
}

/** Whether a column's values may be long. Keys are not: they would not fit into their index. */
export const isLong = ({ primaryKey, links }: Table, { name, type }: Column) =>
  /^(text|jsonb?)$|\[\]$/.test(type) && !primaryKey.includes(name) && !links.some(({ column }) => column === name);

/** PostgreSQL knows the length of a text without reading it. JSON it must read: compressed, it may be a hundred times shorter. */
const lengthOf = (sql: string, type: string) =>
  `coalesce(${type === 'text' ? `octet_length(${sql})` : `pg_column_size(${sql}${type === 'jsonb' ? " #> '{}'" : ''})`}, 0)`;

/** Turns a request into one SQL statement: identifiers from the catalog, everything else as a parameter. */
export class StatementWriter {
  readonly params: unknown[] = [];
  #aliases = 0;

  constructor(readonly catalog: Catalog) {}

  bind(value: unknown): string {
    this.params.push(value);
    return `$${this.params.length}`;
  }

  alias(): string {
    this.#aliases += 1;
    return `t${this.#aliases}`;
  }

  /** The value at a path, and the SQL type that a value compared with it has. */
  value({ table, alias }: Source, path: Path): { sql: string; type: string } {
    const column = table.columns.get(path.column);
    if (!column) {
      throw new TableFailure(400, '42703', `column ${table.name}.${path.column} does not exist`);
    }
    let sql = `${alias}.${quote(column.name)}`;
    let type = column.type;
    if (path.keys.length > 0 && type !== 'jsonb' && type !== 'json') {
      throw new TableFailure(400, '42883', `column ${table.name}.${path.column} holds no JSON`);
    }
    for (const { key, asText } of path.keys) {
      const place = /^-?\d{1,9}$/.test(key) ? 'int' : 'text';
      sql = `(${sql} ${asText ? '->>' : '->'} ${this.bind(key)}::text::${place})`;
      type = asText ? 'text' : column.type;
    }
    return { sql, type };
  }

  condition(source: Source, condition: Condition): string {
    const not = condition.negated ? 'not ' : '';
    if (condition.kind === 'group') {
      const parts = condition.conditions.map((part) => this.condition(source, part));
      return `${not}(${parts.join(condition.any ? ' or ' : ' and ')})`;
    }
    const { operator, value, list } = condition;
    const { sql, type } = this.value(source, condition.path);
    if (operator === 'is') {
      const state = value.toLowerCase();
      if (!STATES.has(state)) throw new TableFailure(400, 'PGRST100', `"${value}" is no state to compare with`);
      return `${not}(${sql} is ${state.replace('_', ' ')})`;
    }
    if (operator === 'in') return `${not}(${sql} = any (${this.bind(list)}::text[]::${type}[]))`;
    if (!isPattern(operator)) return `${not}(${sql} ${COMPARISONS[operator]} ${this.bind(value)}::text::${type})`;
    const pattern = value.replaceAll('*', '%');
    const test = `${sql} ${operator} ${this.bind(pattern)}::text`;
    const { expression, longest } = readPattern(pattern);
    const quick = quicklySearched(longest);
    if (quick >= MAX_PAGE_BYTES) return `${not}(${test})`;
    const slower = `${sql} ${operator === 'like' ? '~' : '~*'} ${this.bind(expression)}::text`;
    return `${not}(case when octet_length(${sql}) > ${quick} then ${slower} else ${test} end)`;
  }

  where(source: Source, request: Request): string {
    return request.conditions.map((condition) => this.condition(source, condition)).join(' and ') || 'true';
  }

  /** How two tables belong together; a hint names the foreign key or its column when there are several ways. */
  connection(from: Table, name: string, hint: string | null): Connection {
    const fits = (link: Link) => !hint || link.name === hint || link.column === hint;
    const found: Connection[] = from.links
      .filter((link) => (link.table.name === name || link.column === name || link.name === name) && fits(link))
      .map((link) => ({ link, single: true, table: link.table }));
    for (const table of this.catalog.tables()) {
      if (table.name !== name && !table.links.some((link) => link.name === name)) continue;
      for (const link of table.links) {
        const named = table.name === name || link.name === name;
        if (named && link.table === from && fits(link)) found.push({ link, single: false, table });
      }
    }
    const [connection, ...others] = found;
    if (!connection) {
      throw new TableFailure(
        400,
        'PGRST200',
        `Could not find a relationship between '${from.name}' and '${name}' in the schema cache`,
      );
    }
    if (others.length > 0) {
      const names = found.map(({ link }) => link.name).join(', ');
      throw new TableFailure(
        300,
        'PGRST201',
        `Could not embed because more than one relationship was found for '${from.name}' and '${name}'`,
        null,
        `Name one of them behind an exclamation mark: ${names}`,
      );
    }
    return connection;
  }

  join(source: Source, { link, single }: Connection, alias: string): string {
    const [mine, theirs] = single ? [link.column, link.target] : [link.target, link.column];
    return `${alias}.${quote(theirs)} = ${source.alias}.${quote(mine)}`;
  }

  order(source: Source, request: Request, order: Order): string {
    let sql: string;
    if (order.linked === null) {
      sql = this.value(source, order.path).sql;
    } else {
      const field = request.fields.find((one) => one.kind === 'linked' && (one.name ?? one.table) === order.linked);
      const [table, hint] = field?.kind === 'linked' ? [field.table, field.hint] : [order.linked, null];
      const connection = this.connection(source.table, table, hint);
      if (!connection.single) {
        throw new TableFailure(400, 'PGRST118', `'${order.linked}' has many rows, which cannot order one`);
      }
      const alias = this.alias();
      const value = this.value({ table: connection.table, alias }, order.path).sql;
      const on = this.join(source, connection, alias);
      sql = `(select ${value} from ${nameOf(connection.table)} ${alias} where ${on})`;
    }
    return `${sql}${order.descending ? ' desc' : ''}${order.nulls ? ` nulls ${order.nulls}` : ''}`;
  }

  /** The selected columns, and the joins that bring in linked tables. */
  selection(source: Source, request: Request): { columns: string; joins: string } {
    const columns: string[] = [];
    const joins: string[] = [];
    for (const field of request.fields) {
      if (field.kind === 'all') {
        columns.push(`${source.alias}.*`);
      } else if (field.kind === 'column') {
        const { sql } = this.value(source, field.path);
        const name = field.name ?? field.path.keys.at(-1)?.key ?? field.path.column;
        columns.push(`${sql}${field.cast ? `::${castType(field.cast)}` : ''} as ${quote(name)}`);
      } else {
        const name = field.name ?? field.table;
        const { column, join } = this.linked(source, field, request.linked.get(name));
        joins.push(join);
        if (field.fields.length > 0) columns.push(`${column} as ${quote(name)}`);
      }
    }
    return { columns: columns.join(', '), joins: joins.join(' ') };
  }

  linked(source: Source, field: Field & { kind: 'linked' }, filters: Request | undefined, onlySize = false) {
    const connection = this.connection(source.table, field.table, field.hint);
    // Embedding each row's parent with all its children would make the result quadratic.
    if (source.isShared && !connection.single) {
      throw new TableFailure(400, 'PGRST100', 'The request is too complex', 'no list inside a single linked row');
    }
    const inner: Source = { table: connection.table, alias: this.alias(), isShared: connection.single };
    const request: Request = {
      ...(filters ?? { conditions: [], orders: [], limit: null, offset: 0, linked: new Map() }),
      fields: field.fields.length > 0 ? field.fields : [{ kind: 'all' }],
    };
    const on = this.join(source, connection, inner.alias);
    const rows = this.rows(inner, request, { and: on, onlySize });
    const [row, join] = [this.alias(), this.alias()];
    const one = connection.single && !onlySize;
    const value = onlySize ? `coalesce(sum(${row}.size), 0)` : `coalesce(json_agg(${row}.*), '[]')`;
    const body = one
      ? `select to_json(${row}.*) as value from (${rows}) ${row} limit 1`
      : `select ${value} as value, count(*) as found from (${rows}) ${row}`;
    const condition = one || !field.required ? 'true' : `${join}.found > 0`;
    return {
      column: `${join}.value`,
      join: `${field.required ? 'join' : 'left join'} lateral (${body}) ${join} on ${condition}`,
    };
  }

  /** How much the selected values hold, as an expression, and the joins that it needs. Stored texts are not read for it. */
  size(source: Source, request: Request): { columns: string; joins: string } {
    const sizes: string[] = ['0'];
    const joins: string[] = [];
    for (const field of request.fields) {
      if (field.kind === 'all') {
        for (const column of source.table.columns.values()) {
          if (isLong(source.table, column)) sizes.push(lengthOf(`${source.alias}.${quote(column.name)}`, column.type));
        }
      } else if (field.kind === 'column') {
        const { sql, type } = this.value(source, field.path);
        if (isLong(source.table, { name: field.path.column, type })) sizes.push(lengthOf(sql, type));
      } else {
        const { column, join } = this.linked(source, field, request.linked.get(field.name ?? field.table), true);
        joins.push(join);
        sizes.push(column);
      }
    }
    return { columns: `${sizes.join(' + ')} as size`, joins: joins.join(' ') };
  }

  rows(
    source: Source,
    request: Request,
    { and = 'true', from = nameOf(source.table), onlySize = false }: RowOptions = {},
  ): string {
    const { columns, joins } = onlySize ? this.size(source, request) : this.selection(source, request);
    const where = this.where(source, request);
    const orders = request.orders.map((order) => this.order(source, request, order));
    return [
      `select ${columns} from ${from} ${source.alias} ${joins} where ${and} and ${where}`,
      orders.length > 0 ? `order by ${orders.join(', ')}` : '',
      request.limit === null ? '' : `limit ${request.limit}`,
      request.offset === 0 ? '' : `offset ${request.offset}`,
    ].join(' ');
  }
}

/** The types that a client may ask for by name. */
const CAST_TYPES = new Set(
  'text int integer bigint numeric float8 boolean date timestamptz json jsonb uuid'.split(' '),
);

function castType(name: string): string {
  if (!CAST_TYPES.has(name)) throw new TableFailure(400, '42704', `type "${name}" does not exist`);
  return name;
}

/**
 * The database makes one text of a reply, and does nothing else meanwhile. This is far more than the client asks for: the
 * longest page has 16 MB, and lists hold pages of a few kilobytes.
 */
const MAX_READ_BYTES = 64 * MEGABYTE;

/** Selects the rows as one JSON text. When they are too large for that, it only says so. */
function selectList(writer: StatementWriter, table: Table, request: Request, { from, total = '' }: ListOptions = {}) {
  const rows = writer.rows({ table, alias: writer.alias() }, request, { from });
  // The asterisks keep a row apart from a column that the client gave the same name.
  const list = `select coalesce(json_agg(page.*), '[]')::text as body, count(*)::int as found${total}`;
  const isShort = request.fields.every((field) => {
    const column = field.kind === 'column' && table.columns.get(field.path.column);
    return column && !isLong(table, column);
  });
  if (isShort) return `${list} from (${rows}) page`;
  const sizes = writer.rows({ table, alias: writer.alias() }, request, { from, onlySize: true });
  return `with size as materialized (select coalesce(sum(size), 0) > ${MAX_READ_BYTES} as is_too_large from (${sizes}) sizes)
    ${list}, (select is_too_large from size) as "isTooLarge" from (${rows}) page where not (select is_too_large from size)`;
}

interface ListOptions {
  from?: string;
  /** Another column of the result. */
  total?: string;
}

export function readStatement(catalog: Catalog, table: Table, request: Request, counted: boolean): Statement {
  const writer = new StatementWriter(catalog);
  let total = '';
  if (counted) {
    const all = writer.rows({ table, alias: writer.alias() }, { ...request, orders: [], limit: null, offset: 0 });
    total = `, (select count(*) from (${all}) everything)::int as total`;
  }
  return { text: selectList(writer, table, request, { total }), params: writer.params };
}

function knownColumns(table: Table, names: Iterable<string>): string[] {
  return [...names].map((name) => {
    if (!table.columns.has(name)) {
      throw new TableFailure(
        400,
        'PGRST204',
        `Could not find the '${name}' column of '${table.name}' in the schema cache`,
      );
    }
    return quote(name);
  });
}

/** A writing statement, followed by what its rows look like to the client when it wants them back. */
function returning(writer: StatementWriter, table: Table, request: Request, write: string, wanted: boolean): Statement {
  if (!wanted) return { text: write, params: writer.params };
  const shown = { ...request, conditions: [] };
  const list = selectList(writer, table, shown, { from: 'written' });
  return { text: `with written as (${write}) select * from (${list}) list`, params: writer.params };
}

export interface Insertion {
  rows: Record<string, unknown>[];
  /** What happens to a row whose key is taken: a failure, unless told otherwise. */
  onConflict: { columns: string[]; merge: boolean } | null;
  /** Columns that one row has and another lacks take their default there, instead of null. */
  defaults: boolean;
  returned: boolean;
}

export function insertStatement(
  catalog: Catalog,
  table: Table,
  request: Request,
  { rows, onConflict, defaults, returned }: Insertion,
): Statement {
  const writer = new StatementWriter(catalog);
  const columns = knownColumns(table, new Set(rows.flatMap((row) => Object.keys(row))));
  const target = `insert into ${nameOf(table)}`;
  let write: string;
  if (columns.length === 0) {
    write = `${target} default values`;
  } else if (defaults && rows.length > 1) {
    const values = rows.map((row) => {
      const record = writer.bind(JSON.stringify(row));
      const parts = columns.map((column) =>
        Object.keys(row).some((key) => quote(key) === column)
          ? `(json_populate_record(null::${nameOf(table)}, ${record}::json)).${column}`
          : 'default',
      );
      return `(${parts.join(', ')})`;
    });
    write = `${target} (${columns.join(', ')}) values ${values.join(', ')}`;
  } else {
    const given = `json_populate_recordset(null::${nameOf(table)}, ${writer.bind(JSON.stringify(rows))}::json)`;
    write = `${target} (${columns.join(', ')}) select ${columns.join(', ')} from ${given}`;
  }
  if (onConflict) {
    const key = knownColumns(table, onConflict.columns.length > 0 ? onConflict.columns : table.primaryKey);
    const changed = columns.map((column) => `${column} = excluded.${column}`);
    write += ` on conflict (${key.join(', ')}) do `;
    write += onConflict.merge && changed.length > 0 ? `update set ${changed.join(', ')}` : 'nothing';
  }
  return returning(writer, table, request, returned ? `${write} returning *` : write, returned);
}

export function updateStatement(
  catalog: Catalog,
  table: Table,
  request: Request,
  values: Record<string, unknown>,
  returned: boolean,
): Statement {
  const writer = new StatementWriter(catalog);
  const source: Source = { table, alias: writer.alias() };
  const changes = knownColumns(table, Object.keys(values)).map((column) => `${column} = given.${column}`);
  const record = `json_populate_record(null::${nameOf(table)}, ${writer.bind(JSON.stringify(values))}::json)`;
  const write = `update ${nameOf(table)} ${source.alias} set ${changes.join(', ')} from ${record} given
    where ${writer.where(source, request)}`;
  return returning(writer, table, request, returned ? `${write} returning ${source.alias}.*` : write, returned);
}

export function deleteStatement(catalog: Catalog, table: Table, request: Request, returned: boolean): Statement {
  const writer = new StatementWriter(catalog);
  const source: Source = { table, alias: writer.alias() };
  const write = `delete from ${nameOf(table)} ${source.alias} where ${writer.where(source, request)}`;
  return returning(writer, table, request, returned ? `${write} returning ${source.alias}.*` : write, returned);
}

/** The procedure of this name that takes exactly these arguments. */
export function findProcedure(candidates: Procedure[], name: string, given: string[]): Procedure {
  const found = candidates.find(
    ({ arguments: known }) =>
      given.every((argument) => known.some((one) => one.name === argument)) &&
      known.every((one) => one.optional || given.includes(one.name)),
  );
  if (found) return found;
  throw new TableFailure(
    404,
    'PGRST202',
    `Could not find the function ${name}(${given.join(', ')}) in the schema cache`,
  );
}

export function callStatement(procedure: Procedure, values: Record<string, unknown>): Statement {
  const params: unknown[] = [];
  const list = procedure.arguments
    .filter(({ name }) => name in values)
    .map(({ name, type }) => {
      const value = values[name];
      // A procedure may parse a text as JSON.
      if (typeof value === 'string') checkJsonShape(value);
      const text = value === null || typeof value === 'string' || type.endsWith('[]') ? value : JSON.stringify(value);
      const json = (type === 'json' || type === 'jsonb') && value !== null ? JSON.stringify(value) : text;
      params.push(json);
      return `${quote(name)} => $${params.length}::${type.endsWith('[]') ? 'text[]' : 'text'}::${type}`;
    });
  const call = `${nameOf(procedure)}(${list.join(', ')})`;
  if (procedure.returnsNothing) return { text: `select null as body from ${call}`, params };
  if (procedure.returnsRow) {
    const rows = procedure.returnsSet ? "coalesce(json_agg(page.*), '[]')" : 'to_json(page.*)';
    return { text: `select ${rows}::text as body from ${call} page`, params };
  }
  const value = procedure.returnsSet ? "coalesce(json_agg(value), '[]')" : 'to_json(value)';
  return { text: `select ${value}::text as body from ${call} as result(value)`, params };
}
