import { registerAccountCache } from '../../core/accountCaches';
import { apiRequest } from '../../core/backend/apiRequest';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';

export interface HomeDatabaseReply {
  database: Pick<PageRecord, 'id'> & Partial<PageRecord>;
  created: boolean;
  migrated_count: number;
}

export interface HomeOptions {
  /** Whether the server moves existing loose items into the home database. */
  migrate?: boolean;
  force?: boolean;
}

/** Spread this into the fields of a new page to make it a row of the home database. */
export interface HomeRowPlacement {
  type: 'database_row';
  database_id: string;
  parent_id: string;
}

let homeId: string | null = null;
let inFlight: Promise<HomeDatabaseReply> | null = null;

registerAccountCache(() => {
  homeId = null;
  inFlight = null;
});

/** The workspace's home database, made on the server when it is missing. */
export async function ensureTalvoDocsHomeDatabase({
  migrate = true,
  force = false,
}: HomeOptions = {}): Promise<HomeDatabaseReply> {
  if (!force && inFlight) return inFlight;
  if (!force && !migrate && homeId) return { database: { id: homeId }, created: false, migrated_count: 0 };
  const request = apiRequest<HomeDatabaseReply>('/v1/talvodocs/home/ensure', {
    method: 'POST',
    body: { migrate },
    isRepeatable: true,
    fallbackMessage: 'Failed to ensure TalvoDocs home database',
  });
  inFlight = request;
  try {
    const reply = await request;
    // A reply that arrives after an account switch belongs to the other account.
    if (inFlight === request) homeId = reply.database?.id || null;
    return reply;
  } catch (error) {
    logger.error('[TalvoDocsHomeService] ensure failed:', error);
    throw error;
  } finally {
    if (inFlight === request) inFlight = null;
  }
}

export async function resolveTalvoDocsHomeDatabaseId(options: HomeOptions = {}): Promise<string | null> {
  if (homeId && options.migrate === false && !options.force) return homeId;
  return (await ensureTalvoDocsHomeDatabase(options)).database?.id || null;
}

export async function resolveTalvoDocsHomeRowPlacement(options: HomeOptions = {}): Promise<HomeRowPlacement | null> {
  const id = await resolveTalvoDocsHomeDatabaseId(options);
  return id ? { type: 'database_row', database_id: id, parent_id: id } : null;
}

export const TalvoDocsHomeService = {
  ensureTalvoDocsHomeDatabase,
  resolveTalvoDocsHomeDatabaseId,
};
