/*
 * Connects row templates with the stores, the services and the one function that adds rows. Both
 * ways of starting a row from a template end in `addRow`; they differ in where the template id
 * comes from. The template list is fetched on demand, and its `status` decides whether a load goes
 * to the server: whatever may alter the list sets it to 'stale', so that the next load asks again.
 * Failures of loading and saving templates are logged and shown as a notice instead of being
 * thrown.
 */
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { asRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import type { RowActions, TemplateActions } from '../actions';
import { defaultTemplateIdOf } from '../databaseBlock';
import type { DatabaseServices } from '../services';
import type { SessionStores } from '../session';
import type { NewRows } from './newRows';
import type { AddRow } from './rowActions';

interface TemplateContext extends SessionStores {
  databaseId: string;
  newRows: NewRows;
  services: Pick<DatabaseServices, 'templates' | 'refreshSettings'>;
  notify: Notifications['showNotification'];
  addRow: AddRow;
}

/** The row templates of a database. `addDatabaseRow` starts from the default template when there is one. */
export function createTemplateActions(context: TemplateContext): TemplateActions & Pick<RowActions, 'addDatabaseRow'> {
  const { databaseId, host, templates, panels, services, notify, addRow } = context;

  function fail(log: string, error: unknown, message: string): undefined {
    logger.error(log, error);
    notify({ message, type: 'error' });
  }

  return {
    addDatabaseRow(given, options) {
      const templateId = options?.isEmpty ? null : defaultTemplateIdOf(host.getState());
      if (templateId && !options?.isQuiet) notify({ message: 'Applying default template...', type: 'info' });
      // The spread comes first, so a `templateId` within the options cannot replace the one chosen
      // here. With `isEmpty` that is null, even when the database has a default template.
      return addRow(given, { ...options, templateId, isDefault: true });
    },

    async applyRowTemplate(templateId) {
      if (templates.getState().isGalleryOpen) templates.setState({ isGalleryOpen: false, status: 'stale' });
      // `addRow` is given the text for its failure; without a row in return, no success is
      // announced.
      const row = await addRow({}, { templateId, failureMessage: 'Failed to apply template' });
      if (row) notify({ message: 'Template applied successfully', type: 'success' });
    },

    async loadRowTemplates() {
      const { status } = templates.getState();
      // 'stale' and 'failed' both pass, so a failed load can be tried again, while calls during a
      // running load add no second request.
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
        // The template is made on the server from the row's id alone, so a row that was just added
        // has to be stored first. If that wait rejects, no template is requested and the error
        // notice appears.
        await context.newRows.stored(row.id);
        await services.templates.createTemplateFromBlock(row.id);
        templates.setState({ status: 'stale' });
        notify({ message: 'Template created successfully', type: 'success' });
      } catch (error) {
        fail('Failed to create row template:', error, 'Failed to create template');
      }
    },

    // Closing marks the list as stale just as opening does, so the next load fetches it anew.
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
