import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import type { JsonRecord, PageRecord } from '../../shared/records';
import { makeOnce } from '../autosave/reconnect';
import { logged } from '../logged';

/** A page or row that the server keeps as a pattern. Its description, category and tags are in `properties.metadata`. */
export interface TemplateRecord {
  id: string;
  type: string;
  properties: JsonRecord;
}

/** `doing` names the operation in the log; `failure` is shown when the server gives no reason. */
function request<Reply>(doing: string, failure: string, path: string[], options?: ApiRequestOptions): Promise<Reply> {
  const address = ['/v1/templates', ...path.map(encodeURIComponent)].join('/');
  return logged(`[TemplateService] Error ${doing}:`, () =>
    apiRequest<Reply>(address, { fallbackMessage: failure, ...options }),
  );
}

/** Page templates, and the row templates of a database. Nothing is cached or retried. */
export const TemplateService = {
  getTemplates: (databaseId?: string | null) =>
    request<TemplateRecord[]>('fetching templates', 'Failed to fetch templates', [], {
      query: { databaseId: databaseId || undefined },
    }),

  getDatabaseTemplates: (databaseId: string) =>
    request<TemplateRecord[]>('fetching database templates', 'Failed to fetch database templates', [], {
      query: { databaseId, type: 'database_row' },
    }),

  /** Creates a page from a template, or a row when the parent is a database. */
  instantiateTemplate: (templateId: string, parentId?: string | null) =>
    makeOnce((change) =>
      request<PageRecord>('instantiating template', 'Failed to instantiate template', [templateId, 'instantiate'], {
        method: 'POST',
        body: { parentId: parentId || undefined, id: change.name },
        change,
      }),
    ),

  /** Fills an existing page with a template. */
  applyTemplateToBlock: (templateId: string, blockId: string) =>
    makeOnce((change) =>
      request<PageRecord>('applying template', 'Failed to apply template', [templateId, 'apply', blockId], {
        method: 'POST',
        body: { request_id: change.name },
        change,
      }),
    ),

  /** Saves a copy of a page or row as a template. */
  createTemplateFromBlock: (blockId: string) =>
    makeOnce((change) =>
      request<TemplateRecord>('creating template', 'Failed to create template', [blockId, 'create-template'], {
        method: 'POST',
        body: { request_id: change.name },
        change,
      }),
    ),

  createDatabaseTemplate: (databaseId: string, template: JsonRecord) =>
    makeOnce((change) =>
      request<TemplateRecord>('creating database template', 'Failed to create database template', [], {
        method: 'POST',
        body: { ...template, template_type: 'database_row', database_id: databaseId, request_id: change.name },
        change,
      }),
    ),

  setDefaultTemplate: (databaseId: string, templateId: string) =>
    request<unknown>('setting default template', 'Failed to set default template', [templateId, 'set-default'], {
      method: 'POST',
      body: { databaseId },
    }),

  async deleteTemplate(templateId: string): Promise<true> {
    await request('deleting template', 'Failed to delete template', [templateId], { method: 'DELETE' });
    return true;
  },
};
