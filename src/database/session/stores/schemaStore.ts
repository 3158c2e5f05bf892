import { dequal } from 'dequal';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { SchemaProperty } from '../../../shared/databaseTypes';

interface SchemaState {
  /** In their order. */
  properties: readonly SchemaProperty[];
  byId: ReadonlyMap<string, SchemaProperty>;
  /** Why the last load failed. */
  error: string | null;
  /** A load that failed is repeated. */
  isRetrying: boolean;
}

export interface SchemaStore extends StoreApi<SchemaState> {
  /** Properties that say the same as before stay the same objects, so that their columns are not drawn anew. */
  setProperties(properties: readonly SchemaProperty[]): void;
}

const toState = (properties: readonly SchemaProperty[]): SchemaState => ({
  properties,
  byId: new Map(properties.map((property) => [property.property_id, property])),
  error: null,
  isRetrying: false,
});

export function createSchemaStore(properties: readonly SchemaProperty[] = []): SchemaStore {
  const store = createStore<SchemaState>(() => toState(properties));
  return {
    ...store,
    setProperties(next) {
      const { properties, byId } = store.getState();
      if (next === properties) return;
      const kept = next.map((property) => {
        const held = byId.get(property.property_id);
        return held && dequal(held, property) ? held : property;
      });
      store.setState(toState(kept));
    },
  };
}

/** The property that names the rows. */
export const titlePropertyOf = (properties: readonly SchemaProperty[]): SchemaProperty | undefined =>
  properties.find((property) => property.property_type === 'title');
