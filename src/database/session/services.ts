import { BackendClient } from '../../core/backend/BackendClient';
import { CommentService } from '../../data/comments/CommentService';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { DatabaseViewService } from '../../data/databases/DatabaseViewService';
import { createRowBatch } from '../../data/databases/rowBatches';
import { TemplateService } from '../../data/templates/TemplateService';
import { refreshDatabaseSettings } from './databaseSetup';

async function databaseExists(databaseId: string): Promise<boolean> {
  const query = BackendClient.from('blocks').select('id,type').eq('id', databaseId).eq('type', 'database');
  const { data, error } = await query.maybeSingle();
  if (error && error.code !== 'PGRST116') throw error;
  return data !== null;
}

async function isRowTrashed(rowId: string): Promise<boolean> {
  const { data, error } = await BackendClient.from('blocks')
    .select('id')
    .eq('id', rowId)
    .eq('in_trash', true)
    .maybeSingle();
  if (error) throw error;
  return data !== null;
}

/** Everything that an open database asks of the servers. */
export const databaseServices = {
  rows: DatabaseService,
  views: DatabaseViewService,
  templates: TemplateService,
  createRowBatch,
  refreshSettings: refreshDatabaseSettings,
  databaseExists,
  isRowTrashed,
  countOpenThreads: CommentService.countOpenThreads,
};

export type DatabaseServices = typeof databaseServices;
