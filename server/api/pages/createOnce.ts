import { nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { lock, type Sql } from '../../database/database';
import { finishDatabaseCopies } from '../databases/databaseCopies';
import { PAGE_COLUMNS } from './blockRecords';

/** What an earlier request with this id made, or the first of it. Waits for one that is still at work. */
export async function findCreated(sql: Sql, requestId: string): Promise<BlockRecord | undefined> {
  await lock(sql, `create ${requestId}`);
  const [first] = await sql.query<BlockRecord>(
    `select ${PAGE_COLUMNS} from talvo_mindra.blocks
     where id = (select block_id from talvo_mindra.create_requests where user_id = auth.uid() and request_id = $1)`,
    [requestId],
  );
  return first;
}

export async function rememberCreated(sql: Sql, requestId: string, blockId: string): Promise<void> {
  await sql.query('insert into talvo_mindra.create_requests (request_id, block_id) values ($1, $2)', [
    requestId,
    blockId,
  ]);
}

/** Makes a record once for each request id: a request that is sent again gets the first record. */
export async function createOnce(
  sql: Sql,
  requestId: unknown,
  create: () => Promise<BlockRecord>,
): Promise<BlockRecord> {
  const key = nonEmptyText(requestId);
  if (!key) return create();
  const first = await findCreated(sql, key);
  if (first) {
    finishDatabaseCopies(sql, [first.id]);
    return first;
  }
  const record = await create();
  await rememberCreated(sql, key, record.id);
  return record;
}
