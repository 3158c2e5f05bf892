/*
 * Finds what depends on a set of properties by following readers of readers until no new one turns
 * up. The properties each formula names are collected once beforehand, because `reads` is asked
 * for many pairs. Readers are searched across all databases, since a rollup can read a property of
 * another one.
 */
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { doSettingsName } from '../rows/automations';
import { expressionOf } from './evaluate';
import { compileFormulaReader } from './references';
import { ifReadable, type Schemas } from './rename';

/** The formulas, rollups and buttons that read some properties, also by way of others. */
export function findReaders(schemas: Schemas, isRead: (property: SchemaProperty) => boolean): SchemaProperty[] {
  const all = [...schemas.values()].flat();
  const named = new Map(
    [...schemas.values()].flatMap((schema) => {
      const read = compileFormulaReader(schema);
      const formulas = schema.filter(({ property_type }) => property_type === 'formula');
      return formulas.map((formula) => {
        // The empty list is the fallback for a formula that cannot be read, so it counts as
        // reading nothing.
        const properties = ifReadable(() => [...read(expressionOf(formula)).properties.values()], []);
        return [formula, new Set(properties.map(({ property_id }) => property_id))] as const;
      });
    }),
  );
  const reads = (reader: SchemaProperty, { database_id, property_id: id }: SchemaProperty): boolean => {
    const { property_type: type, property_config: config } = reader;
    const isNeighbor = reader.database_id === database_id;
    if (type === 'formula') return isNeighbor && named.get(reader)?.has(id) === true;
    if (type === 'button') return isNeighbor && doSettingsName(config.action, id, schemas.get(database_id) ?? []);
    if (type !== 'rollup') return false;
    // A rollup depends on two properties: the relation in its own database and the property it
    // collects in the related one. For the latter a matching id is not enough; the relation must
    // also lead to that property's database.
    if (isNeighbor && config.relation_property_id === id) return true;
    const relation = schemas.get(reader.database_id)?.find((one) => one.property_id === config.relation_property_id);
    return config.rollup_property_id === id && relation?.property_config.database_id === database_id;
  };
  const found = new Set(all.filter(isRead));
  const readCount = found.size;
  // A set also visits what joins it meanwhile.
  for (const read of found) {
    // A button is reported as a reader, but the search does not continue from it.
    if (read.property_type === 'button') continue;
    // Adding a property twice has no effect, so formulas that refer to each other in a circle
    // still come to an end.
    for (const reader of all) if (reads(reader, read)) found.add(reader);
  }
  // A set keeps the order of insertion, so cutting off the first ones leaves the readers. A
  // starting property that reads another one is not returned.
  return [...found].slice(readCount);
}
