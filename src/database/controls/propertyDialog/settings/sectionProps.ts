import type { JsonRecord, PropertyType, SchemaProperty } from '../../../../shared/databaseTypes';

export interface SectionProps {
  databaseId: string;
  type: PropertyType;
  config: JsonRecord;
  /** The edited property as it is stored; none while it is being made. */
  stored?: SchemaProperty;
  /** The database's properties without the edited one. */
  others: readonly SchemaProperty[];
  /** Replaces the whole settings record. */
  onChange: (config: object) => void;
}
