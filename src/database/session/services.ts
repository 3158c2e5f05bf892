/*
 * Gathers the server calls of an open database in one object, so that session code can be handed
 * the whole or a part of it. Two lookups are written here as queries on `blocks`; the others come
 * from the data services and the database setup.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import { CommentService } from '../../data/comments/CommentService';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { DatabaseViewService } from '../../data/databases/DatabaseViewService';
import { createRowBatch } from '../../data/databases/rowBatches';
import { TemplateService } from '../../data/templates/TemplateService';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import { refreshDatabaseSettings } from './databaseSetup';

async function databaseExists(databaseId: string): Promise<boolean> {
  const query = BackendClient.from('blocks').select('id,type').eq('id', databaseId).eq('type', 'database');
  const { data, error } = await query.maybeSingle();
  // PGRST116 is PostgREST's code for a result that is not a single row. It counts as an answer,
  // not a failure, and `data` decides; other errors are thrown, so that a failed request is not
  // taken for a missing database.
  if (error && error.code !== 'PGRST116') throw error;
  return data !== null;
}

async function findTrashedRows(rowIds: readonly string[]): Promise<string[]> {
  const ask = async (ids: string[]) => {
    const { data, error } = await BackendClient.from<{ id: string }>('blocks')
      .select('id')
      .in('id', ids)
      .eq('in_trash', true);
    if (error) throw error;
    return (data ?? []).map(({ id }) => id);
  };
  // The requests for all chunks run side by side, and one failure rejects the whole call, so a
  // partial list is never returned.
  return (await Promise.all(chunksOf(rowIds, IDS_PER_REQUEST).map(ask))).flat();
}

/** Everything that an open database asks of the servers. */
export const databaseServices = {
  rows: DatabaseService,
  views: DatabaseViewService,
  templates: TemplateService,
  createRowBatch,
  refreshSettings: refreshDatabaseSettings,
  databaseExists,
  findTrashedRows,
  countOpenThreads: CommentService.countOpenThreads,
};

export type DatabaseServices = typeof databaseServices;
