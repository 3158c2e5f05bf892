import { asRecord, type JsonRecord } from '../../../src/shared/json';
import type { Sql } from '../../database/database';

/** The settings record of the transaction's user; empty before the first save. */
export async function readUserSettings(sql: Sql): Promise<JsonRecord> {
  const [row] = await sql.query('select settings from talvo_mindra.user_settings where user_id = auth.uid()');
  return asRecord(row?.settings);
}
