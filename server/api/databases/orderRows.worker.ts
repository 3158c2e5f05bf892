import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import { orderRows, type RowQuery } from './rowQuery';

/** The ids of rows in a query's order. The rows come as lines of JSON, because a text is copied in no time. */
export default function orderRowIds(lines: string[], query: RowQuery, schema: SchemaProperty[]): string[] {
  const rows = lines.map((line) => JSON.parse(line));
  return orderRows(rows, query, schema).map(({ id }) => id);
}
