/*
 * Serves one route that turns a block into a database ready for use and replies with the block,
 * its properties and its views. `setUpDatabase` returns early when the block is set up already;
 * otherwise it writes the block, then the missing properties, then the first view. The block has
 * to come first, as `storeProperties` and `createView` refuse a database that has none.
 */
import { Hono } from 'hono';
import { firstProperties, firstView, isSetUp, newDatabaseRecord } from '../../../src/database/engine/rows/newDatabase';
import { normalizeSchemaProperties } from '../../../src/database/engine/values/schema';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { lock, type Sql } from '../../database/database';
import { type ApiEnv, readBody } from '../frame';
import { listProperties, storeProperties } from './databaseSchemas';
import { createView, listViews } from './databaseViews';

export function databaseSetup({ database }: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.post('/database-schema/:databaseId/setup', async (c) => {
    const body = await readBody(c);
    const id = c.req.param('databaseId');
    // The fields are awaited from top to bottom, so both lists are read after the setup.
    const reply = await database.asUser(c.get('caller'), async (sql) => ({
      block: await setUpDatabase(sql, id, body),
      schemas: await listProperties(sql, id),
      views: await listViews(sql, id),
    }));
    return c.json(reply);
  });
  return api;
}

type SetUpBlock = Pick<BlockRecord, 'id' | 'properties'>;

/** Gives a new database its first properties and its first view, once for all windows that open it. */
async function setUpDatabase(sql: Sql, id: string, body: JsonRecord): Promise<SetUpBlock> {
  await lock(sql, `set up ${id}`);
  // Somebody may be naming it meanwhile.
  const [block] = await sql.query<SetUpBlock>(
    `select id, properties from talvo_mindra.blocks where id = $1 and type = 'database' for no key update`,
    [id],
  );
  if (block && isSetUp(block.properties)) return block;
  const database = newDatabaseRecord(id);
  // Later entries win: stored values cover the client's, and the last two keys cover both.
  const properties = { ...asRecord(body.properties), ...block?.properties, database, _needsSetup: false };
  // The page that shows it may not be stored yet.
  const [stored] = await sql.query<SetUpBlock>(
    block
      ? 'update talvo_mindra.blocks set properties = $2::jsonb where id = $1 returning id, properties'
      : `insert into talvo_mindra.blocks (id, type, properties, parent_id) values ($1, 'database', $2::jsonb, $3)
         returning id, properties`,
    [id, storedJson(properties), ...(block ? [] : [nonEmptyText(body.parent_id)])],
  );
  if (!stored) throw new Error('The database was not stored.');
  const known = normalizeSchemaProperties(await listProperties(sql, id));
  const schema = firstProperties(id, known);
  // Counts on the known properties standing first in the list: with two known and five in all, the
  // last three are stored.
  await storeProperties(sql, id, schema.slice(known.length).map(asRecord));
  // `if_none` makes this a no-op when the database has a view already.
  await createView(sql, id, { ...firstView(schema), if_none: true });
  return stored;
}
