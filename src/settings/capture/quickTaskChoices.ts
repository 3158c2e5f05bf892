/*
 * Prepares two things that a Quick Task form shows: the list of models and the text that names a
 * database. Neither function changes its argument.
 */
import { DEFAULT_QUICK_TASK_MODEL, DEFAULT_QUICK_TASK_PROVIDER, QUICK_TASK_MODEL_OPTIONS } from '../../core/config';
import type { ModelOption } from '../../core/models';
import { normalizeProvider } from '../../shared/aiProviders';
import type { QuickTaskDatabaseOption } from '../../shared/quickTask';

/** The list with the default model in it, which can be chosen before its provider has a key. */
export function withDefaultQuickTaskModels(models: readonly ModelOption[]): readonly ModelOption[] {
  // The default may be listed under its value or its id, so both are compared; otherwise it could
  // be added a second time.
  const hasDefault = models.some(
    ({ provider, value, id }) =>
      normalizeProvider(provider) === DEFAULT_QUICK_TASK_PROVIDER && [value, id].includes(DEFAULT_QUICK_TASK_MODEL),
  );
  return hasDefault ? models : [...QUICK_TASK_MODEL_OPTIONS, ...models];
}

export function formatQuickTaskDatabaseLabel(database: QuickTaskDatabaseOption): string {
  const pageTitle = (database.title || database.page_title || '').trim();
  const ownTitle = (database.database_title || '').trim();
  // "Work" with "Sprint" gives "Work (database: Sprint)". Without a page title the database's own
  // title becomes the name, so the comparison is skipped to avoid showing it twice.
  const differs = database.title_mismatch || (pageTitle !== '' && pageTitle.toLowerCase() !== ownTitle.toLowerCase());
  const name = pageTitle || ownTitle || 'Untitled database';
  return differs && ownTitle ? `${name} (database: ${ownTitle})` : name;
}
