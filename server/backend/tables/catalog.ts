/*
 * Reads the tables, columns, foreign keys and procedures of the given schemas from PostgreSQL's
 * system catalogs into maps, and answers lookups from them. Columns come first because they create
 * the tables, which the foreign keys then connect by reference. After that nothing is read again,
 * so a later change of the database's structure shows only in a newly read catalog.
 */
import type { Sql } from '../../database/database';

export interface Column {
  name: string;
  /** As SQL writes it, such as `timestamp with time zone`. */
  type: string;
}

/** A foreign key: `column` of this table holds the `target` column of the other one. */
export interface Link {
  name: string;
  column: string;
  /**
   * The same object that the catalog holds, so tables can be compared by identity, and links can
   * be followed in circles.
   */
  table: Table;
  target: string;
}

export interface Table {
  schema: string;
  name: string;
  columns: Map<string, Column>;
  /**
   * In the order of the table's columns, and empty for views and for tables without a key.
   */
  primaryKey: string[];
  links: Link[];
}

export interface Procedure {
  schema: string;
  name: string;
  arguments: { name: string; type: string; optional: boolean }[];
  returnsSet: boolean;
  /** The result has columns, rather than being one value. */
  returnsRow: boolean;
  returnsNothing: boolean;
}

/** The known tables and procedures: every identifier in a query comes from here. */
export interface Catalog {
  table(schema: string, name: string): Table | undefined;
  tables(): Iterable<Table>;
  /**
   * Several when a name is overloaded, and an empty list when it is unknown.
   */
  procedures(schema: string, name: string): Procedure[];
}

/**
 * Doubling the inner quotation marks keeps a name from ending its own quotation: `a"b` becomes
 * `"a""b"`.
 */
export const quote = (identifier: string) => `"${identifier.replaceAll('"', '""')}"`;
export const nameOf = (of: { schema: string; name: string }) => `${quote(of.schema)}.${quote(of.name)}`;

export async function readCatalog(sql: Sql, schemas: readonly string[]): Promise<Catalog> {
  const tables = new Map<string, Table>();
  // Has to match the `from` and `to` that the query for foreign keys puts together, or no link
  // would find its tables.
  const key = (schema: string, name: string) => `${schema}.${name}`;

  // One row for each column of tables, partitioned tables, views and materialized views. System
  // columns have numbers below 1, and dropped columns keep their entry, so both are filtered out.
  // Types come without their length: `varchar(20)` reads `character varying`.
  const columns = await sql.query<{ schema: string; table: string; name: string; type: string; primary: boolean }>(
    `select n.nspname as schema, c.relname as table, a.attname as name, format_type(a.atttypid, null) as type,
       exists (select from pg_index i where i.indrelid = c.oid and i.indisprimary and a.attnum = any (i.indkey)) as primary
     from pg_class c join pg_namespace n on n.oid = c.relnamespace join pg_attribute a on a.attrelid = c.oid
     where n.nspname = any ($1::text[]) and c.relkind in ('r', 'p', 'v', 'm') and a.attnum > 0 and not a.attisdropped
     order by a.attnum`,
    [schemas],
  );
  for (const { schema, table: name, name: column, type, primary } of columns) {
    const table: Table = tables.get(key(schema, name)) ?? {
      schema,
      name,
      columns: new Map(),
      primaryKey: [],
      links: [],
    };
    tables.set(key(schema, name), table);
    table.columns.set(column, { name: column, type });
    if (primary) table.primaryKey.push(column);
  }

  // Only keys of a single column, which is why the first entry of `conkey` and `confkey` is
  // enough. The query covers all schemas, and the loop drops what leads out of the catalog.
  const links = await sql.query<{ name: string; from: string; column: string; to: string; target: string }>(
    `select k.conname as name, fn.nspname || '.' || f.relname as from, fa.attname as column,
       tn.nspname || '.' || t.relname as to, ta.attname as target
     from pg_constraint k
       join pg_class f on f.oid = k.conrelid join pg_namespace fn on fn.oid = f.relnamespace
       join pg_class t on t.oid = k.confrelid join pg_namespace tn on tn.oid = t.relnamespace
       join pg_attribute fa on fa.attrelid = f.oid and fa.attnum = k.conkey[1]
       join pg_attribute ta on ta.attrelid = t.oid and ta.attnum = k.confkey[1]
     where k.contype = 'f' and cardinality(k.conkey) = 1`,
  );
  for (const { name, from, column, to, target } of links) {
    const table = tables.get(to);
    // Both ends must be known. A key to a table outside the schemas is left out, so no request can
    // reach that table by embedding it.
    if (table) tables.get(from)?.links.push({ name, column, table, target });
  }

  // Ordinary functions only, without aggregates, window functions and trigger functions. `types`
  // holds the input arguments in their order, while `names` may go on with the names of result
  // columns.
  const procedures = await sql.query<
    Omit<Procedure, 'arguments'> & { names: string[]; types: string[]; optional: number }
  >(
    `select n.nspname as schema, p.proname as name, p.proretset as "returnsSet",
       coalesce(p.proargnames, '{}')::text[] as names, p.pronargdefaults::int as optional,
       coalesce((select array_agg(format_type(type, null) order by place)
         from unnest(p.proargtypes) with ordinality as t(type, place)), '{}') as types,
       p.prorettype = 'void'::regtype as "returnsNothing",
       p.prorettype = 'record'::regtype or (select typtype = 'c' from pg_type where oid = p.prorettype) as "returnsRow"
     from pg_proc p join pg_namespace n on n.oid = p.pronamespace
     where n.nspname = any ($1::text[]) and p.prokind = 'f' and p.prorettype <> 'trigger'::regtype`,
    [schemas],
  );
  const byName = new Map<string, Procedure[]>();
  for (const { names, types, optional, ...procedure } of procedures) {
    // PostgreSQL allows defaults only at the end of the arguments: with three types and one
    // default, places 0 and 1 are required and place 2 is optional.
    const required = types.length - optional;
    const list = types.map((type, place) => ({ name: names[place] ?? '', type, optional: place >= required }));
    const name = key(procedure.schema, procedure.name);
    // Overloads share a name, so each is added to the list and replaces none.
    byName.set(name, [...(byName.get(name) ?? []), { ...procedure, arguments: list }]);
  }

  return {
    table: (schema, name) => tables.get(key(schema, name)),
    tables: () => tables.values(),
    procedures: (schema, name) => byName.get(key(schema, name)) ?? [],
  };
}
