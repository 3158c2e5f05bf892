import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import { PageIcon } from '../../views/shared/PageIcon';

export const getViewTabIcon = (view: ViewRecord | undefined) => view?.config?.icon || '📄';

export function ViewIcon({ view }: { view: ViewRecord | undefined }) {
  return <PageIcon icon={getViewTabIcon(view)} />;
}
