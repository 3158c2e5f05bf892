import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow, RowProperties } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import type { RowActions, TemplateActions } from '../actions';
import { defaultTemplateIdOf } from '../databaseBlock';
import type { DatabaseServices } from '../services';
import type { SessionStores } from '../session';
import { currentViewOf } from '../stores/viewStore';
import type { NewRows } from './newRows';
import { newRowDay, newRowValues } from './newRowValues';

interface TemplateContext extends SessionStores {
  databaseId: string;
  newRows: NewRows;
  services: Pick<DatabaseServices, 'templates' | 'createRowFromTemplate' | 'refreshSettings'>;
  userId: () => string | null;
  notify: Notifications['showNotification'];
  focusRow: (rowId: string) => void;
  addBlankRow: RowActions['addDatabaseRow'];
}

/** The row templates of a database. `addDatabaseRow` starts from the default template when there is one. */
export function createTemplateActions(context: TemplateContext): TemplateActions & Pick<RowActions, 'addDatabaseRow'> {
  const { databaseId, host, templates, rows, schema, views, panels, services, notify } = context;

  async function addFromTemplate(templateId: string, given?: RowProperties, isQuiet = false): Promise<DatabaseRow> {
    const { properties } = schema.getState();
    const row = await services.createRowFromTemplate(databaseId, templateId, {
      ...newRowValues(properties, currentViewOf(views.getState()), given, newRowDay(views.getState())),
      schema: properties,
      userId: context.userId(),
    });
    // The change feed may have added the row already, as it was before its values were written.
    rows.add([row]);
    rows.change([row.id], (held) => ({ ...held, properties: row.properties }));
    if (!isQuiet) context.focusRow(row.id);
    return row;
  }

  function fail(log: string, error: unknown, message: string): undefined {
    logger.error(log, error);
    notify({ message, type: 'error' });
  }

  return {
    addDatabaseRow(given, options) {
      const templateId = defaultTemplateIdOf(host.getState());
      if (!templateId) return context.addBlankRow(given, options);
      if (!options?.isQuiet) notify({ message: 'Applying default template...', type: 'info' });
      return addFromTemplate(templateId, given, options?.isQuiet).catch((error: unknown) =>
        // The template has been deleted since it was made the default.
        asRecord(error).status === 404
          ? context.addBlankRow(given, options)
          : fail('Failed to add a row:', error, 'Failed to add new row'),
      );
    },

    async applyRowTemplate(templateId) {
      if (templates.getState().isGalleryOpen) templates.setState({ isGalleryOpen: false, status: 'stale' });
      try {
        await addFromTemplate(templateId);
        notify({ message: 'Template applied successfully', type: 'success' });
      } catch (error) {
        fail('Failed to apply row template:', error, 'Failed to apply template');
      }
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
