/*
 * Keeps a database's properties both as an ordered list and as a lookup by id. `toState` builds
 * the two together, so one cannot change without the other.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { SchemaProperty } from '../../engine/types';

export interface SchemaState {
  /** In their order. */
  properties: readonly SchemaProperty[];
  byId: ReadonlyMap<string, SchemaProperty>;
}

export interface SchemaStore extends StoreApi<SchemaState> {
  setProperties(properties: readonly SchemaProperty[]): void;
}

const toState = (properties: readonly SchemaProperty[]): SchemaState => ({
  properties,
  byId: new Map(properties.map((property) => [property.property_id, property])),
});

export function createSchemaStore(properties: readonly SchemaProperty[] = []): SchemaStore {
  const store = createStore<SchemaState>(() => toState(properties));
  return {
    ...store,
    setProperties(next) {
      // Passing the array already held wakes no subscriber. A list changed in place would go
      // unnoticed too, so callers must hand over a new array.
      if (next !== store.getState().properties) store.setState(toState(next));
    },
  };
}

/** The property that names the rows. */
export const titlePropertyOf = (properties: readonly SchemaProperty[]): SchemaProperty | undefined =>
  properties.find((property) => property.property_type === 'title');
