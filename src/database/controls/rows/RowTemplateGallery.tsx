/*
 * Shows the row templates of the current database while the session's `templates` store says so,
 * and passes what is chosen there to the session's actions.
 */
import { useStore } from 'zustand';
import { navigateInApp } from '../../../core/links/openLink';
import { buildPagePath } from '../../../shared/pagePaths';
import { TemplateGallery } from '../../../templates';
import { useDatabaseSession } from '../../session/session';

/** The gallery of this database's row templates, while it is open. */
export function RowTemplateGallery() {
  const { databaseId, templates, actions } = useDatabaseSession();
  if (!useStore(templates, (state) => state.isGalleryOpen)) return null;
  return (
    <TemplateGallery
      databaseId={databaseId}
      onClose={() => actions.showTemplateGallery(false)}
      onSelect={actions.applyRowTemplate}
      onDefaultTemplateChange={actions.afterDefaultTemplateChange}
      onEditTemplate={(templateId) => {
        // Cleared before the page changes, as `navigateInApp` gets only a path and knows nothing
        // of this flag.
        actions.showTemplateGallery(false);
        navigateInApp(buildPagePath(templateId));
      }}
    />
  );
}
