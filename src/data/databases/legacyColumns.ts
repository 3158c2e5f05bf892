import { asRecord, isPlainRecord, nonEmptyText } from '../../shared/json';
import type { SchemaProperty } from '../../shared/records';

function slug(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9_]+/g, '_')
    .replace(/^_+|_+$/g, '');
}

/** The properties of a database that lists its columns the way imports once did: as names or as records. */
export function legacyColumnsToProperties(columns: unknown): SchemaProperty[] {
  if (!Array.isArray(columns)) return [];
  const taken = new Set<string>();
  /** A name in another script has no slug, or shares one; rows keep its values under the name itself. */
  const idFor = (name: string) => (slug(name) === '' || taken.has(slug(name)) ? name : slug(name));
  return columns.map((column: unknown, index) => {
    const record = asRecord(column);
    const name =
      nonEmptyText(column) ?? nonEmptyText(record.property_name) ?? nonEmptyText(record.name) ?? `Column ${index + 1}`;
    const type = nonEmptyText(record.type) ?? nonEmptyText(record.property_type);
    const isTitle = index === 0 || type === 'title';
    const id = isTitle ? 'title' : (nonEmptyText(record.property_id) ?? nonEmptyText(record.id) ?? idFor(name));
    taken.add(id);
    const config = record.config ?? record.property_config;
    return {
      property_id: id,
      property_name: nonEmptyText(record.originalName) ?? name,
      property_type: type ?? (isTitle ? 'title' : 'text'),
      property_config: isPlainRecord(config) ? config : {},
      property_position: index,
    };
  });
}
