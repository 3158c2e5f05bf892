/*
 * Edits where Quick Tasks are saved, which model parses them, and whether a preview comes first.
 * useSettingsForm holds the values, which readChoices derives from the stored settings, and each
 * control changes them through choose. The databases and the models load separately, so the
 * controls have to make sense before either has arrived. Saving writes the settings first and then
 * passes two of them on to the wear companion.
 */
import { useQuery } from '@tanstack/react-query';
import { ListChecks } from 'lucide-react';
import { useId, useMemo } from 'react';
import { Link } from 'react-router';
import { UniversalModelSelector, useModelOptions } from '../../ai';
import { getQuickTaskDatabaseOptions } from '../../capture';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { DEFAULT_QUICK_TASK_MODEL, DEFAULT_QUICK_TASK_PROVIDER, QUICK_TASK_PROVIDERS } from '../../core/config';
import { useSettings } from '../../core/settings/SettingsProvider';
import type { UserSettings } from '../../core/settings/userSettings';
import { syncWearCompanionContext } from '../../core/wearCompanion';
import { useSettingsForm } from '../../data/autosave/useSettingsForm';
import { SelectField } from '../../kit/Select';
import { SettingsField, SettingsPanel, SettingsSection } from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { Switch } from '../../kit/Switch';
import { normalizeProvider } from '../../shared/aiProviders';
import { errorText } from '../../shared/errorText';
import { buildPagePath } from '../../shared/pagePaths';
import type { QuickTaskDatabaseOptions } from '../../shared/quickTask';
import { SettingsForm } from '../SettingsForm';
import { formatQuickTaskDatabaseLabel, withDefaultQuickTaskModels } from './quickTaskChoices';

/**
 * The settings this form covers, by their stored names. readChoices reads the same four but puts
 * provider and model together in one value.
 */
const SAVED_SETTINGS = ['quickTaskDatabaseId', 'quickTaskSkipPreview', 'quickTaskProvider', 'quickTaskModel'];

/**
 * Explains where tasks will go. A null id and an id that is not in the list both find nothing
 * here, so both continue to the texts about the default database.
 */
function TargetHint({ options, databaseId }: { options: QuickTaskDatabaseOptions; databaseId: string | null }) {
  const chosen = options.databases.find(({ id }) => id === databaseId);
  if (chosen) {
    return (
      <>
        Tasks will be saved to <strong>{formatQuickTaskDatabaseLabel(chosen)}</strong>.{' '}
        <Link to={buildPagePath(chosen.id)}>Open database</Link>
      </>
    );
  }
  if (!options.default_database_id) {
    return 'The built-in Tasks template will be installed automatically the first time you create a Quick Task.';
  }
  return (
    <>
      Tasks will use your default Tasks template.{' '}
      <Link to={buildPagePath(options.default_database_id)}>Open default database</Link>
    </>
  );
}

/**
 * Builds the entries of the select, with the default first under the value ''. The chosen id
 * always gets an entry, even when it is not in the list: with 'a' chosen it reads 'Chosen
 * database' while the options are still undefined, and 'Unavailable database' once they have
 * loaded without 'a'.
 */
function toChoices(options: QuickTaskDatabaseOptions | undefined, chosenId: string | null) {
  // Falsy while the options are undefined, so the label does not announce a new database before it
  // is known that there is none.
  const isMissing = options && !options.default_database_id;
  const choices = [
    { value: '', label: `Default Tasks database${isMissing ? ' (will be created on first Quick Task)' : ''}` },
    ...(options?.databases ?? []).map((database) => ({
      value: database.id,
      label: formatQuickTaskDatabaseLabel(database) + (database.is_tasks_template ? ' (Tasks template)' : ''),
    })),
  ];
  if (!chosenId || choices.some(({ value }) => value === chosenId)) return choices;
  // The choice is kept, because its database may come back from the trash.
  return [...choices, { value: chosenId, label: options ? 'Unavailable database' : 'Chosen database' }];
}

/**
 * Gives every setting a definite value, so the controls need no fallbacks of their own. An empty
 * database id becomes null, which stands for the default. A missing model or a provider that does
 * not normalize is replaced by its default, each on its own.
 */
const readChoices = (settings: UserSettings) => ({
  quickTaskDatabaseId: settings.quickTaskDatabaseId || null,
  quickTaskSkipPreview: Boolean(settings.quickTaskSkipPreview),
  // A model belongs to its provider: they change together.
  model: {
    quickTaskProvider: normalizeProvider(settings.quickTaskProvider) || DEFAULT_QUICK_TASK_PROVIDER,
    quickTaskModel: settings.quickTaskModel || DEFAULT_QUICK_TASK_MODEL,
  },
});

export function QuickTaskSettingsPanel() {
  const { updateSettings } = useSettings();
  const form = useSettingsForm('quick-task', { keys: SAVED_SETTINGS, read: readChoices });
  const { values: choices, isSaving, outcome } = form;
  // Takes only the values that change. Provider and model have to be passed as one complete model
  // object, since a new model value replaces the earlier one as a whole.
  const choose = (change: Partial<typeof choices>) => form.edit(() => change);
  const databases = useQuery({
    queryKey: ['quick-task-databases'],
    queryFn: getQuickTaskDatabaseOptions,
    ...READ_ONCE,
  });
  const offer = useModelOptions(QUICK_TASK_PROVIDERS);
  // The memo hands the selector the same list on each render until the offered models change.
  const models = useMemo(() => withDefaultQuickTaskModels(offer.models), [offer.models]);
  const id = useId();
  const { quickTaskDatabaseId, quickTaskSkipPreview } = choices;
  // The first entry is the default database, and its label also serves as the placeholder of the
  // select.
  const databaseChoices = toChoices(databases.data, quickTaskDatabaseId);

  // If updateSettings rejects, save rejects with it: the companion is not told and no success is
  // reported.
  const save = async () => {
    // Takes the provider and model out of their group, because they are stored as separate
    // settings. When only the switch was changed, model is undefined, spreading it adds nothing,
    // and just quickTaskSkipPreview is sent.
    const { model, ...changes } = form.edits;
    await updateSettings({ ...changes, ...model });
    // Gets both current values, edited or not, with '' in place of a null id. The settings are
    // already stored at this point, so a failure is handled here with a message that says so, and
    // save itself still resolves.
    await syncWearCompanionContext({ quickTaskSkipPreview, quickTaskDatabaseId: quickTaskDatabaseId ?? '' }).then(
      () => outcome.succeed('Quick Task preferences saved.'),
      (error: unknown) => outcome.fail(`Saved, but widget sync failed: ${errorText(error, 'Unknown error')}`),
    );
  };

  // Saving waits until the database query is no longer pending. If that query fails, saving is
  // possible again, and the retry line stands below the select, which still offers the default and
  // the present choice.
  return (
    <SettingsPanel
      className="quick-task-settings"
      icon={<ListChecks />}
      title="Quick Task"
      description="Choose which database receives tasks captured from Quick Task, widgets, and voice shortcuts."
    >
      <SettingsForm form={form} saveLabel="Save preference" isSaveDisabled={databases.isPending} onSave={save}>
        <SettingsSection
          title="Target database"
          description="Leave the default selected to use your built-in Tasks template. If you have not installed it yet, TalvoMindra creates it automatically the first time you save a Quick Task."
        >
          <SettingsField
            label="Save Quick Tasks to"
            htmlFor={`${id}-database`}
            hint={databases.data && <TargetHint options={databases.data} databaseId={quickTaskDatabaseId} />}
          >
            <SelectField
              id={`${id}-database`}
              options={databaseChoices}
              value={quickTaskDatabaseId ?? ''}
              placeholder={databaseChoices[0]?.label}
              disabled={databases.isPending || isSaving}
              onValueChange={(value) => choose({ quickTaskDatabaseId: value || null })}
            />
          </SettingsField>
          {databases.error && (
            <StateLine state="failed" isRetrying={databases.isFetching} onRetry={databases.refetch}>
              Could not load databases: {errorText(databases.error, 'Unknown error')}
            </StateLine>
          )}
        </SettingsSection>
        <SettingsSection
          title="Task parser model"
          description="Pick the model that turns natural-language Quick Tasks into structured task fields."
        >
          {offer.loading && <StateLine state="loading">Loading models...</StateLine>}
          <UniversalModelSelector
            models={models}
            selectedModel={choices.model.quickTaskModel}
            selectedProvider={choices.model.quickTaskProvider}
            disabled={offer.loading || isSaving}
            onSelectModel={({ provider, value }) =>
              choose({
                model: {
                  quickTaskProvider: normalizeProvider(provider) ?? DEFAULT_QUICK_TASK_PROVIDER,
                  quickTaskModel: value,
                },
              })
            }
          />
          <p className="settings-field-hint">New Quick Task settings default to OpenAI Codex GPT-5.5.</p>
        </SettingsSection>
        <SettingsSection
          title="Capture flow"
          description="Control whether Quick Task shows a preview step before saving."
        >
          <SettingsField
            inline
            label="Create tasks immediately"
            htmlFor={`${id}-skip`}
            hint="When enabled, Quick Task skips the preview screen and saves the task as soon as you submit or finish voice capture from a widget shortcut."
          >
            <Switch
              id={`${id}-skip`}
              aria-label="Create Quick Tasks immediately without preview"
              checked={quickTaskSkipPreview}
              disabled={isSaving}
              onCheckedChange={(checked) => choose({ quickTaskSkipPreview: checked })}
            />
          </SettingsField>
        </SettingsSection>
      </SettingsForm>
    </SettingsPanel>
  );
}
