import { followLinks } from '../../../data/computed/RelationEngine';
import { followRowSync } from '../../../data/live/rowSyncEvents';
import { logger } from '../../../shared/logger';
import { isComputedProperty } from '../../engine/values/values';
import type { SchemaStore } from '../stores/schemaStore';

const REFRESH_DELAY_MS = 200;

/**
 * Formulas, relations and rollups come with the row query. This asks for the rows again when something that they depend
 * on changes, until the returned function is called. So it does when a property gets another type: filters and sorts read
 * its values otherwise then.
 */
export function keepComputedValuesCurrent({
  databaseId,
  schema,
  refreshRows,
}: {
  databaseId: string;
  schema: SchemaStore;
  refreshRows: () => Promise<void>;
}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const computedProperties = () => schema.getState().properties.filter(isComputedProperty);

  function refreshSoon(isNeeded = computedProperties().length > 0): void {
    if (!isNeeded) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      refreshRows().catch((error: unknown) => logger.error('Error refreshing computed values:', error));
    }, REFRESH_DELAY_MS);
  }

  const stops = [
    followRowSync(
      ({ databaseId: changedId }) => {
        const isRelated = computedProperties().some(({ property_config }) => property_config.database_id === changedId);
        if (changedId === databaseId || isRelated) refreshSoon();
      },
      // All rows are read again anyway.
      () => {},
    ),
    followLinks(
      () => refreshSoon(),
      () => refreshSoon(),
    ),
    schema.subscribe(({ properties }, before) => {
      // The first rows are requested along with the first properties.
      if (before.properties.length === 0) return;
      const typeBefore = (id: string) => before.byId.get(id)?.property_type;
      const isRetyped = properties.some(
        ({ property_id: id, property_type: type }) => (typeBefore(id) ?? type) !== type,
      );
      refreshSoon(isRetyped || undefined);
    }),
  ];
  return () => {
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}
