import type { RelatedRowSource } from '../../database/engine/computed/computeValues';
import { getDatabaseSchema } from '../databases/databaseSchemas';
import { UserInfoService } from '../users/UserInfoService';
import { RelationEngine } from './RelationEngine';
import { isLiveDatabase } from './relationLists';

/** Reads related rows one source row at a time. Whole tables get their computed values from the row query instead. */
export const relatedRowSource: RelatedRowSource = {
  schemaOf: getDatabaseSchema,
  hasDatabase: isLiveDatabase,
  userNames: UserInfoService.loadNames,
  async linkedRows({ property_id }, rows) {
    const entries = rows.map(
      async ({ id }) => [id, await RelationEngine.getAllRelatedPages(id, property_id, { useCache: false })] as const,
    );
    return new Map(await Promise.all(entries));
  },
};
