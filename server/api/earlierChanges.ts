import { asRecord, isPlainRecord, nonEmptyText } from '../../src/shared/json';
import type { JsonRecord } from '../../src/shared/records';
import type { Sql } from '../database/database';

/**
 * Leaves out the fields that an earlier request has stored: only its answer got lost, and others may have changed them
 * since. `sentIn` names that request in the place of each field, up to one level deeper.
 */
export async function withoutStored(sql: Sql, fields: JsonRecord, sentIn: unknown): Promise<JsonRecord> {
  const names = Object.values(asRecord(sentIn)).flatMap((entry) =>
    isPlainRecord(entry) ? Object.values(entry).map(nonEmptyText) : nonEmptyText(entry),
  );
  if (names.length === 0) return fields;
  const found = await sql.query<{ name: string }>(
    'select name from talvo_mindra.named_changes where name = any($1::text[])',
    [names],
  );
  const made = new Set<unknown>(found.map(({ name }) => name));
  const leaveOut = (values: JsonRecord, earlier: JsonRecord): JsonRecord =>
    Object.fromEntries(Object.entries(values).filter(([key]) => !made.has(earlier[key])));
  const inner = Object.entries(leaveOut(fields, asRecord(sentIn))).map(([key, value]) => [
    key,
    isPlainRecord(value) ? leaveOut(value, asRecord(asRecord(sentIn)[key])) : value,
  ]);
  return Object.fromEntries(inner);
}
