import type { RelatedRowSource } from '../../database/engine/computed/computeValues';
import { getDatabaseSchema } from '../databases/databaseSchemas';
import { UserInfoService } from '../users/UserInfoService';
import { RelationEngine } from './RelationEngine';

export const MAX_RELATED_PAGES = 1000;

/** Reads related rows one source row at a time. Whole tables get their computed values from the row query instead. */
export const relatedRowSource: RelatedRowSource = {
  schemaOf: getDatabaseSchema,
  userNames: UserInfoService.loadNames,
  async linkedRows({ property_id }, rows) {
    const options = { limit: MAX_RELATED_PAGES, useCache: false };
    const entries = rows.map(async ({ id }) => {
      const { results } = await RelationEngine.getRelatedPages(id, property_id, options);
      return [id, results] as const;
    });
    return new Map(await Promise.all(entries));
  },
};
