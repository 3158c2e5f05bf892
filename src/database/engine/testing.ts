import type { DatabaseRow, PropertyType, RowProperties, SchemaProperty } from '../../shared/databaseTypes';

/** The smallest schema property: its id is its name, with the settings as they would be stored. */
export function property(name: string, type: PropertyType, config: object = {}): SchemaProperty {
  return {
    property_id: name,
    property_name: name,
    property_type: type,
    property_config: { ...config },
    property_position: 0,
  };
}

export function row(id: string, properties: RowProperties = {}): DatabaseRow {
  return { id, type: 'database_row', properties };
}

export const ZONES = ['UTC', 'America/New_York', 'Europe/Berlin', 'Pacific/Auckland'];

/** Runs the work as on a device in another time zone. */
export function onDeviceIn<Result>(zone: string, work: () => Result): Result {
  const own = process.env.TZ;
  process.env.TZ = zone;
  try {
    return work();
  } finally {
    if (own === undefined) delete process.env.TZ;
    else process.env.TZ = own;
  }
}
