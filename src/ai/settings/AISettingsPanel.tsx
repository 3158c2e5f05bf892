import { Sparkles } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { isOwnerOrAdminRole } from '../../core/auth/roles';
import { useAuth } from '../../core/auth/useAuth';
import { useSettings } from '../../core/settings/SettingsProvider';
import { useUnsavedReport } from '../../core/settings/useUnsavedReport';
import { differences, useUnsavedForm } from '../../data/autosave/useUnsavedForm';
import { Slider, Switch } from '../../kit';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsPanel,
  SettingsSection,
  SettingsStatus,
} from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { UnsavedOffer } from '../../kit/UnsavedOffer';
import { useOutcome } from '../../kit/useOutcome';
import { AI_PROVIDERS } from '../../shared/aiProviders';
import { errorText } from '../../shared/errorText';
import { choiceOf, forgetDeviceChoice, type ModelChoice } from '../models/savedModel';
import { UniversalModelSelector } from '../models/UniversalModelSelector';
import { type ModelOptionsState, useModelOptions } from '../models/useModelOptions';
import styles from './AISettings.module.css';
import { ProviderCredentials } from './ProviderCredentials';
import { ProviderDiagnosticsDialog } from './ProviderDiagnosticsDialog';

const DEFAULT_TEMPERATURE = 0.7;
const EDITED_SETTINGS = ['defaultModel', 'selectedLLM', 'temperature', 'readAloud'];

type Edits = Partial<ModelChoice> & { temperature?: number; readAloud?: boolean };

function ListFailures({ offer, diagnostics }: { offer: ModelOptionsState; diagnostics: ReactNode }) {
  const { failures, models, reload } = offer;
  return (
    <SettingsStatus type="error">
      {models.length === 0 && <p>No provider model lists loaded. Check your provider credentials and retry.</p>}
      <p>
        {failures.length} provider model list{failures.length === 1 ? '' : 's'} could not load.
      </p>
      <ul className={styles.failures}>
        {failures.slice(0, 4).map(({ provider, message }) => (
          <li key={provider}>
            {provider}: {message}
          </li>
        ))}
      </ul>
      <SettingsActions>
        <SettingsActionButton onClick={reload}>Retry</SettingsActionButton>
        {diagnostics}
      </SettingsActions>
    </SettingsStatus>
  );
}

function DefaultsForm({ diagnostics }: { diagnostics: ReactNode }) {
  const { settings, updateSettings, takeBack } = useSettings();
  const offer = useModelOptions(AI_PROVIDERS);
  const [edits, setEdits] = useState<Edits>({});
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();
  useUnsavedReport(EDITED_SETTINGS, outcome, 'Failed to save settings');
  const unsaved = useUnsavedForm('ai-settings', { ...settings, ...edits }, settings);
  const edit = (changes: Edits) => {
    const before = takeBack(EDITED_SETTINGS);
    const failed: Edits = before ? differences(settings, before) : {};
    setEdits((earlier) => ({ ...failed, ...earlier, ...changes }));
    outcome.clear();
  };
  const { defaultModel, selectedLLM, readAloud, ...shown } = { ...settings, ...edits };
  // A record can also hold null.
  const temperature = shown.temperature ?? DEFAULT_TEMPERATURE;

  // Only edited values are written: the others may still be defaults, if the stored settings have not arrived.
  const save = async () => {
    outcome.clear();
    setSaving(true);
    if (edits.defaultModel) forgetDeviceChoice();
    try {
      await updateSettings(edits);
    } catch (failure) {
      outcome.fail(`Failed to save settings: ${errorText(failure, 'Unknown error')}`);
    } finally {
      // What could not be stored is in the settings all the same, and is sent again.
      setEdits((now) => (now === edits ? {} : now));
      setSaving(false);
    }
  };

  return (
    <form
      className="settings-panel-body"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <UnsavedOffer form={unsaved} onRestore={(earlier) => setEdits({ ...edits, ...earlier })} />
      <SettingsSection
        title="Default Model"
        description="Search across connected providers and pick the model TalvoMindra should prefer. Video generation is currently unavailable."
      >
        {offer.loading && <StateLine state="loading">Loading models...</StateLine>}
        {!offer.loading && offer.failures.length > 0 && <ListFailures offer={offer} diagnostics={diagnostics} />}
        <UniversalModelSelector
          models={offer.models}
          selectedModel={defaultModel}
          selectedProvider={selectedLLM}
          // A list that failed is loaded again and again, which must not close the open picker.
          disabled={offer.loading && offer.models.length === 0}
          onSelectModel={(option) => edit(choiceOf(option))}
        />
      </SettingsSection>
      <SettingsSection
        title="Creativity"
        description="Lower values are more precise; higher values leave more room for variation."
      >
        <div className={styles.creativity}>
          <Slider
            id="temperature"
            aria-label="Creativity"
            min={0}
            max={1}
            step={0.1}
            value={[temperature]}
            onValueChange={([value]) => edit({ temperature: value })}
          />
          <span>{Number(temperature).toFixed(1)}</span>
        </div>
      </SettingsSection>
      <SettingsSection title="Speech">
        <SettingsField
          inline
          label="Read answers aloud"
          htmlFor="read-aloud"
          hint='"Play audio" under an answer sends its text to ElevenLabs, with the key you add below.'
        >
          <Switch id="read-aloud" checked={readAloud} onCheckedChange={(isOn) => edit({ readAloud: isOn })} />
        </SettingsField>
      </SettingsSection>
      {outcome.line}
      <SettingsActions>
        <SettingsActionButton tone="primary" type="submit" busy={isSaving}>
          Save Changes
        </SettingsActionButton>
      </SettingsActions>
    </form>
  );
}

export function AISettingsPanel() {
  const isOperator = isOwnerOrAdminRole(useAuth().role);
  const [isDiagnosticsOpen, setDiagnosticsOpen] = useState(false);
  const diagnostics = isOperator && (
    <SettingsActionButton onClick={() => setDiagnosticsOpen(true)}>Open Diagnostics</SettingsActionButton>
  );

  return (
    <SettingsPanel
      className="ai-settings-panel"
      icon={<Sparkles />}
      title="AI Settings"
      description="Choose the default model behavior and connect provider credentials."
    >
      <DefaultsForm diagnostics={diagnostics} />
      <SettingsSection
        title="Provider Credentials"
        description="Add your own provider credentials. Secrets are stored by the backend and are never shown again after saving."
      >
        <ProviderCredentials />
      </SettingsSection>
      {isOperator && (
        <SettingsSection
          title="Provider Diagnostics"
          description="Review provider audit logs, verification checks, and health details from the settings surface."
          actions={diagnostics}
        >
          <ProviderDiagnosticsDialog open={isDiagnosticsOpen} onOpenChange={setDiagnosticsOpen} />
        </SettingsSection>
      )}
    </SettingsPanel>
  );
}
