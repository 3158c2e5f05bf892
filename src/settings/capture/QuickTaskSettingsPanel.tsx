import { useQuery } from '@tanstack/react-query';
import { ListChecks } from 'lucide-react';
import { type FormEvent, useId, useMemo, useState } from 'react';
import { Link } from 'react-router';
import { normalizeProvider, UniversalModelSelector, useModelOptions } from '../../ai';
import { getQuickTaskDatabaseOptions } from '../../capture';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { DEFAULT_QUICK_TASK_MODEL, DEFAULT_QUICK_TASK_PROVIDER, QUICK_TASK_PROVIDERS } from '../../core/config';
import { useSettings } from '../../core/settings/SettingsProvider';
import { syncWearCompanionContext } from '../../core/wearCompanion';
import { buildPagePath } from '../../database/engine/layouts/links';
import { Select } from '../../kit/Select';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsPanel,
  SettingsSection,
} from '../../kit/SettingsPanel';
import { Switch } from '../../kit/Switch';
import { useOutcome } from '../../kit/useOutcome';
import { errorText } from '../../shared/errorText';
import type { QuickTaskDatabaseOptions } from '../../shared/quickTask';
import styles from '../settings.module.css';
import { formatQuickTaskDatabaseLabel, withDefaultQuickTaskModels } from './quickTaskChoices';
import { useWorkingCopy } from './useWorkingCopy';

function TargetHint({
  options,
  databaseId,
}: {
  options: QuickTaskDatabaseOptions | undefined;
  databaseId: string | null;
}) {
  const chosen = options?.databases.find(({ id }) => id === databaseId);
  if (chosen) {
    return (
      <>
        Tasks will be saved to <strong>{formatQuickTaskDatabaseLabel(chosen)}</strong>.{' '}
        <Link to={buildPagePath(chosen.id)}>Open database</Link>
      </>
    );
  }
  if (!options?.default_database_id) {
    return 'The built-in Tasks template will be installed automatically the first time you create a Quick Task.';
  }
  return (
    <>
      Tasks will use your default Tasks template.{' '}
      <Link to={buildPagePath(options.default_database_id)}>Open default database</Link>
    </>
  );
}

const toChoices = (options: QuickTaskDatabaseOptions | undefined) => [
  {
    value: '',
    label: `Default Tasks database${options?.default_database_id ? '' : ' (will be created on first Quick Task)'}`,
  },
  ...(options?.databases ?? []).map((database) => ({
    value: database.id,
    label: formatQuickTaskDatabaseLabel(database) + (database.is_tasks_template ? ' (Tasks template)' : ''),
  })),
];

export function QuickTaskSettingsPanel() {
  const { settings, updateSettings } = useSettings();
  const outcome = useOutcome();
  const [choices, setChoices] = useWorkingCopy({
    quickTaskDatabaseId: settings.quickTaskDatabaseId || null,
    quickTaskSkipPreview: Boolean(settings.quickTaskSkipPreview),
    quickTaskProvider: normalizeProvider(settings.quickTaskProvider) || DEFAULT_QUICK_TASK_PROVIDER,
    quickTaskModel: settings.quickTaskModel || DEFAULT_QUICK_TASK_MODEL,
  });
  const choose = (change: Partial<typeof choices>) => {
    setChoices((before) => ({ ...before, ...change }));
    outcome.clear();
  };
  const databases = useQuery({
    queryKey: ['quick-task-databases'],
    queryFn: getQuickTaskDatabaseOptions,
    ...READ_ONCE,
  });
  const offer = useModelOptions(QUICK_TASK_PROVIDERS);
  const models = useMemo(() => withDefaultQuickTaskModels(offer.models), [offer.models]);
  const [isSaving, setSaving] = useState(false);
  const id = useId();
  const { quickTaskDatabaseId, quickTaskSkipPreview } = choices;
  const databaseChoices = toChoices(databases.data);
  const isListed = databaseChoices.some(({ value }) => value === quickTaskDatabaseId);

  const save = async (event: FormEvent) => {
    event.preventDefault();
    outcome.clear();
    setSaving(true);
    let failure = 'Save failed';
    try {
      await updateSettings(choices);
      failure = 'Saved, but widget sync failed';
      await syncWearCompanionContext({ quickTaskSkipPreview, quickTaskDatabaseId: quickTaskDatabaseId ?? '' });
      outcome.succeed('Quick Task preferences saved.');
    } catch (error) {
      outcome.fail(`${failure}: ${errorText(error, 'Unknown error')}`);
    } finally {
      setSaving(false);
    }
  };

  return (
    <SettingsPanel
      className="quick-task-settings"
      icon={<ListChecks />}
      title="Quick Task"
      description="Choose which database receives tasks captured from Quick Task, widgets, and voice shortcuts."
    >
      <form className={styles.form} onSubmit={save}>
        <SettingsSection
          title="Target database"
          description="Leave the default selected to use your built-in Tasks template. If you have not installed it yet, TalvoMindra creates it automatically the first time you save a Quick Task."
        >
          <SettingsField
            label="Save Quick Tasks to"
            htmlFor={`${id}-database`}
            hint={
              databases.error ? (
                `Could not load databases: ${errorText(databases.error, 'Unknown error')}`
              ) : (
                <TargetHint options={databases.data} databaseId={quickTaskDatabaseId} />
              )
            }
          >
            <Select
              id={`${id}-database`}
              options={databaseChoices}
              value={isListed ? quickTaskDatabaseId : ''}
              placeholder={databaseChoices[0]?.label}
              disabled={databases.isPending || isSaving}
              onValueChange={(value) => choose({ quickTaskDatabaseId: value || null })}
            />
          </SettingsField>
        </SettingsSection>
        <SettingsSection
          title="Task parser model"
          description="Pick the model that turns natural-language Quick Tasks into structured task fields."
        >
          <UniversalModelSelector
            models={models}
            selectedModel={choices.quickTaskModel}
            selectedProvider={choices.quickTaskProvider}
            disabled={offer.loading || isSaving}
            onSelectModel={({ provider, value }) =>
              choose({
                quickTaskProvider: normalizeProvider(provider) ?? DEFAULT_QUICK_TASK_PROVIDER,
                quickTaskModel: value,
              })
            }
          />
          <p className="settings-field-hint" role="status">
            {offer.loading ? 'Loading models...' : 'New Quick Task settings default to OpenAI Codex GPT-5.5.'}
          </p>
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
        {outcome.line}
        <SettingsActions>
          <SettingsActionButton type="submit" tone="primary" disabled={isSaving || databases.isPending}>
            {isSaving ? 'Saving...' : 'Save preference'}
          </SettingsActionButton>
        </SettingsActions>
      </form>
    </SettingsPanel>
  );
}
