import type { JsonRecord, PropertyType, SchemaProperty } from '../../../../shared/databaseTypes';

export interface SectionProps {
  databaseId: string;
  type: PropertyType;
  config: JsonRecord;
  /** The database's properties without the edited one. */
  others: readonly SchemaProperty[];
  /** Replaces the whole settings record. */
  onChange: (config: object) => void;
}
