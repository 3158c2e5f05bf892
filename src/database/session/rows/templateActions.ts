import type { Notifications } from '../../../core/notices/NotificationProvider';
import { asRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import type { RowActions, TemplateActions } from '../actions';
import { defaultTemplateIdOf } from '../databaseBlock';
import type { DatabaseServices } from '../services';
import type { SessionStores } from '../session';
import type { NewRows } from './newRows';
import type { AddRow, RowCreator } from './rowActions';

interface TemplateContext extends SessionStores {
  databaseId: string;
  newRows: NewRows;
  services: Pick<DatabaseServices, 'templates' | 'createRowFromTemplate' | 'refreshSettings'>;
  notify: Notifications['showNotification'];
  addRow: AddRow;
}

/** The row templates of a database. `addDatabaseRow` starts from the default template when there is one. */
export function createTemplateActions(context: TemplateContext): TemplateActions & Pick<RowActions, 'addDatabaseRow'> {
  const { databaseId, host, templates, schema, panels, services, notify, addRow } = context;

  const fromTemplate =
    (templateId: string): RowCreator =>
    (rowId, starting) =>
      services.createRowFromTemplate(databaseId, templateId, {
        ...starting,
        rowId,
        schema: schema.getState().properties,
      });

  function fail(log: string, error: unknown, message: string): undefined {
    logger.error(log, error);
    notify({ message, type: 'error' });
  }

  return {
    addDatabaseRow(given, options) {
      const templateId = defaultTemplateIdOf(host.getState());
      if (!templateId) return addRow(given, options);
      if (!options?.isQuiet) notify({ message: 'Applying default template...', type: 'info' });
      const create: RowCreator = (rowId, starting) =>
        fromTemplate(templateId)(rowId, starting).catch((error: unknown) => {
          // The template has been deleted since it was made the default.
          if (asRecord(error).status === 404) return null;
          throw error;
        });
      return addRow(given, { ...options, create });
    },

    async applyRowTemplate(templateId) {
      if (templates.getState().isGalleryOpen) templates.setState({ isGalleryOpen: false, status: 'stale' });
      const row = await addRow({}, { create: fromTemplate(templateId), failureMessage: 'Failed to apply template' });
      if (row) notify({ message: 'Template applied successfully', type: 'success' });
    },

    async loadRowTemplates() {
      const { status } = templates.getState();
      if (status === 'loading' || status === 'loaded') return;
      templates.setState({ status: 'loading' });
      try {
        const loaded = await services.templates.getDatabaseTemplates(databaseId);
        templates.setState({ templates: Array.isArray(loaded) ? loaded : [], status: 'loaded' });
      } catch (error) {
        templates.setState({ status: 'failed' });
        fail('Failed to load database templates:', error, 'Failed to load templates');
      }
    },

    async saveRowAsTemplate(row) {
      panels.setState({ rowMenu: null });
      try {
        await context.newRows.stored(row.id);
        await services.templates.createTemplateFromBlock(row.id);
        templates.setState({ status: 'stale' });
        notify({ message: 'Template created successfully', type: 'success' });
      } catch (error) {
        fail('Failed to create row template:', error, 'Failed to create template');
      }
    },

    showTemplateGallery: (isGalleryOpen) => templates.setState({ isGalleryOpen, status: 'stale' }),

    afterDefaultTemplateChange(templateId) {
      // An empty text, because a missing setting would fall back to an older copy of the block.
      host.setState(({ saved }) => ({
        saved: { ...saved, metadata: { ...asRecord(saved.metadata), default_template_id: templateId ?? '' } },
      }));
      void services.refreshSettings(databaseId);
      notify({ message: templateId ? 'Default template updated' : 'Default template cleared', type: 'success' });
    },
  };
}
