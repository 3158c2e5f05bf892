import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { queryRows } from '../../../data/databases/databaseRows';
import type { DatabaseAutomation } from '../../../shared/automationRecords';
import type { AutomationAction, AutomationTrigger, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { automationFilter } from '../../engine/rows/automationFilter';
import type { ViewRecord } from '../../session/stores/viewStore';
import { Hint } from '../forms/fields';

/** Somebody who types a condition is not asked for at every key. */
const COUNT_DELAY_MS = 300;

/** Whether an action changes more than the page that sets it off. A schedule has no such page. */
export const editsMany = ({ type }: AutomationAction, triggers: readonly AutomationTrigger[]): boolean =>
  type === 'edit_pages' || (type === 'edit_property' && triggers.some((trigger) => trigger.type === 'recurring'));

interface EditedPagesProps {
  draft: DatabaseAutomation;
  action: AutomationAction;
  properties: readonly SchemaProperty[];
  views: readonly ViewRecord[];
}

/** Says which pages an automation changes at each run, and how many these are. */
export function EditedPages({ draft, action, properties, views }: EditedPagesProps) {
  const { database_id: databaseId, scope, conditions } = draft;
  const view = scope.type === 'view' ? views.find(({ id }) => id === scope.view_id) : undefined;
  const { data: count } = useQuery({
    queryKey: ['edited-pages', databaseId, conditions, view?.query?.filter],
    queryFn: async ({ signal }) => {
      const filters = automationFilter(draft, properties, view?.query?.filter);
      await new Promise((resolve) => setTimeout(resolve, COUNT_DELAY_MS));
      signal.throwIfAborted();
      const { pageInfo } = await queryRows({ scope: 'database', databaseId, filters, limit: 1 });
      return pageInfo.totalCount ?? null;
    },
    placeholderData: keepPreviousData,
    retry: false,
    gcTime: 0,
  });
  // Without the view that it is limited to, it changes nothing.
  if (scope.type === 'view' && !view) return null;
  const { row_ids: chosen } = asRecord(action.config);
  if (Array.isArray(chosen) && chosen.length > 0) return <Hint>Changes the pages that were chosen for it.</Hint>;
  const place = view ? `of the view "${view.name}"` : 'of this database';
  const condition = conditions.rules.length > 0 ? ' that meets the condition' : '';
  const now = typeof count === 'number' ? `: ${count.toLocaleString('en-US')} at present` : '';
  return (
    <Hint>
      Changes every page {place}
      {condition}
      {now}.
    </Hint>
  );
}
