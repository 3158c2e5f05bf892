import type { AutomationAction, AutomationTrigger, JsonRecord } from './databaseTypes';

export interface AutomationConditionRule {
  id: string;
  /** A property id. */
  property: string;
  /** "equals", "does_not_equal", "contains", "is_empty" or "is_not_empty". */
  condition: string;
  value: string;
}

/** Further stored fields pass through unchanged. */
export interface DatabaseAutomation {
  /** Absent until first saved. */
  id?: string;
  database_id: string;
  name: string;
  description: string;
  status: 'paused' | 'active';
  trigger_match: 'any' | 'all';
  scope: { type: 'database' | 'view'; view_id: string | null };
  triggers: AutomationTrigger[];
  conditions: { type: 'group'; operator: 'and' | 'or'; rules: AutomationConditionRule[] };
  actions: AutomationAction[];
  variables: unknown[];
  metadata: JsonRecord;
  /** Set by the server: whether the automation is really running. */
  execution_enabled?: boolean;
  next_run_at?: string | null;
}

export interface AutomationRun {
  id: string;
  /** "queued", "succeeded", "skipped" or "failed". */
  status: string;
  created_at: string;
  error?: string | null;
  result?: { skipped?: string; effects?: number };
}

/** Fills in what a stored or received automation lacks. */
export function normalizeAutomation(stored: Partial<DatabaseAutomation>): DatabaseAutomation {
  const list = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);
  return {
    ...stored,
    database_id: stored.database_id ?? '',
    name: stored.name || 'Untitled automation',
    description: stored.description ?? '',
    status: stored.status === 'active' ? 'active' : 'paused',
    trigger_match: stored.trigger_match === 'all' ? 'all' : 'any',
    scope: { type: 'database', view_id: null, ...stored.scope },
    triggers: list(stored.triggers),
    conditions: { type: 'group', operator: 'and', ...stored.conditions, rules: list(stored.conditions?.rules) },
    actions: list(stored.actions),
    variables: list(stored.variables),
    metadata: { version: 1, ...stored.metadata },
  };
}
