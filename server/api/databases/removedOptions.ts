import { compileStoredOptionFinder, normalizeSelectOptions } from '../../../src/database/engine/values/options';
import { compileRawAccessor } from '../../../src/database/engine/values/values';
import type { DatabaseRow, PropertyValue, RowProperties, SchemaProperty } from '../../../src/shared/databaseTypes';
import { isRecord } from '../../../src/shared/objects';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { slicedTask } from '../../jobs/slicedTask';

interface Removal {
  /** As it was before, with the options that its rows still mean. */
  property: SchemaProperty;
  optionIds: readonly string[];
}

/** Takes the values that mean a removed option out of a row's value; the same value when there are none. */
function compileRemoval({ property, optionIds }: Removal): (value: PropertyValue) => PropertyValue {
  const find = compileStoredOptionFinder(normalizeSelectOptions(property.property_config.options));
  const isRemoved = (value: unknown) => {
    const option = find(isRecord(value) ? value.id || value.name || value.value : value);
    return option !== undefined && optionIds.includes(option.id);
  };
  return (value) => {
    if (!Array.isArray(value)) return isRemoved(value) ? null : value;
    return value.some(isRemoved) ? value.filter((entry) => !isRemoved(entry)) : value;
  };
}

/** Deleted options leave every row, also those that no window has loaded. */
export const optionRemoval = slicedTask<Removal>('remove-options', [
  async (sql, ids, removal) => {
    const rows = await sql.query<DatabaseRow>(
      `select id, properties, properties -> 'metadata' as metadata from talvo_mindra.blocks where id = any($1::text[])`,
      [ids],
    );
    // A column that had another type may hold a number or a text that means the option now.
    const read = compileRawAccessor(removal.property);
    const remove = compileRemoval(removal);
    const changes = rows.flatMap((row): [string, RowProperties][] => {
      const value = read(row);
      const rest = remove(value);
      return rest === value ? [] : [[row.id, { [removal.property.property_id]: rest }]];
    });
    await sql.query(
      `update talvo_mindra.blocks set properties = properties || ($2::jsonb -> id), last_edited_by = auth.uid()
       where id = any($1::text[])`,
      [changes.map(([id]) => id), storedJson(Object.fromEntries(changes))],
    );
  },
]);

export async function removeFromRows(sql: Sql, removal: Removal): Promise<void> {
  const [found] = await sql.query<{ ids: string[] | null }>(
    `select json_agg(id) as ids from talvo_mindra.blocks where database_id = $1 and type = 'database_row'`,
    [removal.property.database_id],
  );
  await optionRemoval.start(sql, found?.ids ?? [], removal);
}
