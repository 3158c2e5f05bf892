/*
 * Draws a view's own icon, or 📄 when there is no view or its icon is unset or empty.
 */
import { PageIcon } from '../../../comments/PageIcon';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';

export const getViewTabIcon = (view: ViewRecord | undefined) => view?.config?.icon || '📄';

export function ViewIcon({ view }: { view: ViewRecord | undefined }) {
  return <PageIcon icon={getViewTabIcon(view)} />;
}
