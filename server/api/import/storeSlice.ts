/*
 * Writes one staged slice into the database. Records whose page or database is gone are dropped
 * first, then one statement for each kind inserts or updates the rest in bulk, and last the
 * import's counters move on. The caller must pass a connection that is inside a transaction: the
 * row locks taken at the start have to last until the inserts are done, and the counters may only
 * become visible together with the records.
 */
import type { Sql } from '../../database/database';
import { PROPERTY_COLUMNS } from '../databases/relationProperties';
import type { Slice } from './slices';

/** Each takes its records as JSON, and changes nothing when it runs a second time. Blocks also take their import's id. */
const STATEMENTS: ReadonlyArray<[keyof Slice, string]> = [
  [
    'blocks',
    `insert into talvo_mindra.blocks (id, type, parent_id, database_id, position, properties, content, created_at, updated_at)
     select id, type, parent_id, database_id, position, properties, content, coalesce(created_at, now()),
       -- An import that fails takes back what nobody has written in since it began.
       least(updated_at, (select imports.created_at from talvo_mindra.imports where imports.id = $2))
     from json_to_recordset($1::text::json) as given (id text, type text, parent_id text, database_id text, position float8,
       properties jsonb, content text, created_at timestamptz, updated_at timestamptz)
     on conflict (id) do nothing`,
  ],
  [
    'properties',
    `insert into talvo_mindra.database_schemas (${PROPERTY_COLUMNS})
     select ${PROPERTY_COLUMNS} from json_populate_recordset(null::talvo_mindra.database_schemas, $1::text::json)
     on conflict do nothing`,
  ],
  [
    'views',
    `insert into talvo_mindra.database_views (id, database_id, config, is_default)
     select id, database_id, coalesce(config, '{}'), true
     from json_populate_recordset(null::talvo_mindra.database_views, $1::text::json)
     on conflict do nothing`,
  ],
  [
    'relations',
    `insert into talvo_mindra.relations (id, from_database_id, from_property_id, to_database_id)
     select id, from_database_id, from_property_id, to_database_id
     from json_populate_recordset(null::talvo_mindra.relations, $1::text::json)
     on conflict do nothing`,
  ],
  [
    'links',
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
     select relation_id, from_page_id, to_page_id
     from json_populate_recordset(null::talvo_mindra.relation_links, $1::text::json)
     where exists (select from talvo_mindra.relations where id = relation_id)
     on conflict do nothing`,
  ],
  [
    'sides',
    `with side as (
       select * from json_to_recordset($1::text::json) as given (database_id text, property_id text, reverse_id text, reverse_name text)
     ), paired as (
       update talvo_mindra.relations set relation_type = 'two_way', to_property_id = reverse_id
       from side where from_database_id = side.database_id and from_property_id = side.property_id
     )
     update talvo_mindra.database_schemas property
     set property_config = property_config || jsonb_build_object('relation_type', 'two_way', 'two_way', true,
       'to_property_id', reverse_id, 'synced_property_id', reverse_id, 'synced_property_name', reverse_name)
     from side where property.database_id = side.database_id and property.property_id = side.property_id`,
  ],
];

/** The slice without what belongs to a page or database that its owner has deleted since the import made it. */
async function withoutDeleted(sql: Sql, slice: Slice): Promise<Slice> {
  const { blocks, properties, views, relations, links } = slice;
  // Whatever the records of this slice hang on. Some of these ids may belong to blocks of the same
  // slice, which the query does not find on a first run; the filter of the blocks adds them below.
  // Locking in the order of the ids keeps two transactions that lock the same blocks this way from
  // waiting for each other in a circle.
  const named = [
    ...blocks.map(({ parent_id }) => parent_id),
    ...[...properties, ...views].map(({ database_id }) => database_id),
    ...relations.flatMap(({ from_database_id, to_database_id }) => [from_database_id, to_database_id]),
    ...links.flatMap(({ from_page_id, to_page_id }) => [from_page_id, to_page_id]),
  ];
  // They stay until the slice is stored.
  const stored = await sql.query<{ id: string }>(
    'select id from talvo_mindra.blocks where id = any($1::text[]) order by id for key share',
    [[...new Set(named.filter((id) => typeof id === 'string'))]],
  );
  // Blocks at the top level have null as their parent, so null counts as present.
  const present = new Set<string | null | undefined>([null, ...stored.map(({ id }) => id)]);
  // The blocks must be filtered first, because each one kept adds its id for the filters after it;
  // add returns the set, which is truthy. With A at the top, B in A, C in a deleted page and D in
  // C, A and B stay, while C is dropped and D with it, since C's id was never added. Files and
  // sides pass unfiltered.
  return {
    ...slice,
    // Parents come before what they hold.
    blocks: blocks.filter(({ id, parent_id }) => present.has(parent_id) && present.add(id)),
    properties: properties.filter(({ database_id }) => present.has(database_id)),
    views: views.filter(({ database_id }) => present.has(database_id)),
    relations: relations.filter(
      (relation) => present.has(relation.from_database_id) && present.has(relation.to_database_id),
    ),
    links: links.filter(({ from_page_id, to_page_id }) => present.has(from_page_id) && present.has(to_page_id)),
  };
}

/** Stores everything of a slice but its files, and counts it as done in the same transaction. */
export async function storeSlice(sql: Sql, importId: string, index: number, slice: Slice): Promise<void> {
  const present = await withoutDeleted(sql, slice);
  // The order of the statements matters: links are inserted only where their relation exists, and
  // sides update relations and properties that must be there by then.
  for (const [kind, statement] of STATEMENTS) {
    // Only the statement for blocks has a second parameter, and Postgres refuses a value that a
    // statement does not use.
    const values = [JSON.stringify(present[kind]), ...(kind === 'blocks' ? [importId] : [])];
    if (present[kind].length > 0) await sql.query(statement, values);
  }
  // Counts the slice as it was staged, so dropped blocks are progress too. Both sums start from
  // the old row: with 90 of 100 processed and 30 more, processed and total both become 120.
  // Storing index 0 sets stored_slices to 1, the index of the next slice.
  await sql.query(
    `update talvo_mindra.imports set stored_slices = $2, processed_items = processed_items + $3,
       total_items = greatest(total_items, processed_items + $3), updated_at = now()
     where id = $1`,
    [importId, index + 1, slice.blocks.length + slice.files.length],
  );
}
