import { buildExportTable, RANGE_ARROW } from '../../../src/database/engine/transfer/exportTable';
import { compileDateFormat } from '../../../src/database/engine/values/format';
import { compileAccessor } from '../../../src/database/engine/values/values';
import type { DatabaseRow, SchemaProperty, Zone } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';

const DATE_TYPES: ReadonlySet<string> = new Set(['date', 'created_time', 'last_edited_time']);

/** The table of a document for people: as in a CSV file, but with dates as the app shows them. */
export function buildPrintedTable(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  zone: Zone,
): string[][] {
  const table = buildExportTable(rows, properties);
  for (const [column, property] of properties.entries()) {
    if (!DATE_TYPES.has(property.property_type)) continue;
    const read = compileAccessor(property);
    const format = compileDateFormat(property.property_config, { zone });
    for (const [index, row] of rows.entries()) {
      const value = read(row);
      const end = nonEmptyText(asRecord(value).end);
      const text = [format(value), end && format(end)].filter(Boolean).join(RANGE_ARROW);
      const cells = table[index + 1];
      // What is no date stays as it is written.
      if (cells && text) cells[column] = text;
    }
  }
  return table;
}
