/*
 * Renders the AI settings: a form for the default model, creativity and speech, then the provider
 * credentials and, for owners and admins, the diagnostics. The form reads its values from the user
 * settings through readValues, and save sends just the edited ones. A picked model also affects
 * the choice kept on this device, which is dropped before the settings are sent. The model list
 * loads apart from the form, so a failed list shows its errors and a retry while the other fields
 * stay in place.
 */
import { Sparkles } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { isOwnerOrAdminRole } from '../../core/auth/roles';
import { useAuth } from '../../core/auth/useAuth';
import { useSettings } from '../../core/settings/SettingsProvider';
import type { UserSettings } from '../../core/settings/userSettings';
import { useSettingsForm } from '../../data/autosave/useSettingsForm';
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
import { AI_PROVIDERS } from '../../shared/aiProviders';
import type { JsonRecord } from '../../shared/json';
import { choiceOf, forgetDeviceChoice } from '../models/savedModel';
import { UniversalModelSelector } from '../models/UniversalModelSelector';
import { type ModelOptionsState, useModelOptions } from '../models/useModelOptions';
import styles from './AISettings.module.css';
import { ProviderCredentials } from './ProviderCredentials';
import { ProviderDiagnosticsDialog } from './ProviderDiagnosticsDialog';

/**
 * Used when the stored temperature is null or undefined. A stored 0 is a real choice and stays 0.
 */
const DEFAULT_TEMPERATURE = 0.7;
/**
 * These are the flat names from the user settings. The form itself groups the first two under
 * "model", as readValues shows.
 */
const SAVED_SETTINGS = ['defaultModel', 'selectedLLM', 'temperature', 'readAloud'];

/**
 * The shape returned here is also the shape of the form's edits, so save has to flatten "model"
 * again before it updates the settings.
 */
const readValues = ({ defaultModel, selectedLLM, temperature, readAloud }: UserSettings) => ({
  // A model belongs to its provider: they change together.
  model: { defaultModel, selectedLLM },
  // A record can also hold null.
  temperature: temperature ?? DEFAULT_TEMPERATURE,
  readAloud,
});

/**
 * Appears once loading has ended with at least one failure. Models from the other providers can
 * still be picked meanwhile. The count covers all failures but the list stops at four: with six,
 * it says 6 and names 4.
 */
function ListFailures({ offer, diagnostics }: { offer: ModelOptionsState; diagnostics: ReactNode }) {
  // This reload is not a quiet one: it sets loading, so the parent shows the loading line in place
  // of this block until the new result is in.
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
  const { updateSettings } = useSettings();
  // The hook's load depends on the identity of this array. An array built during render would
  // start a new load on each render.
  const offer = useModelOptions(AI_PROVIDERS);
  const failure = 'Failed to save settings';
  const form = useSettingsForm('ai-settings', { keys: SAVED_SETTINGS, read: readValues, failure });
  // The model here is the one on display, edited or not. Inside save the same name means the edit
  // alone, and is undefined when there was none.
  const { model, temperature, readAloud } = form.values;
  // Also the stored model can be picked, in place of the one that this device put there.
  const isModelPicked = useRef(false);
  // Runs through form.submit. A rejected update is not caught here, so it reaches the form.
  const save = async () => {
    // Splits off the pair so that it can be flattened: { temperature: 0.3, model: { defaultModel:
    // 'a', selectedLLM: 'b' } } is sent as temperature, defaultModel and selectedLLM side by side.
    const { model, ...changes } = form.edits;
    // The device's choice wins over the saved settings, so a newly picked model would have no
    // effect here while it remains. The ref covers a pick that leaves no model edit. When only the
    // temperature or speech changed, the device's choice stays.
    if (model || isModelPicked.current) forgetDeviceChoice();
    // Reset before the await, so that a pick made while the update is running sets it again and
    // counts for the next save.
    isModelPicked.current = false;
    // Spreading an undefined model adds nothing, so an untouched model is left out of the update.
    await updateSettings({ ...changes, ...model });
  };

  return (
    <form
      className="settings-panel-body"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void form.submit(save);
      }}
    >
      <UnsavedOffer<JsonRecord> form={form.unsaved} onRestore={form.restore} />
      <SettingsSection
        title="Default Model"
        description="Search across connected providers and pick the model TalvoMindra should prefer. Video generation is currently unavailable."
      >
        {offer.loading && <StateLine state="loading">Loading models...</StateLine>}
        {!offer.loading && offer.failures.length > 0 && <ListFailures offer={offer} diagnostics={diagnostics} />}
        <UniversalModelSelector
          models={offer.models}
          selectedModel={model.defaultModel}
          selectedProvider={model.selectedLLM}
          // A list that failed is loaded again and again, which must not close the open picker.
          disabled={offer.loading && offer.models.length === 0}
          onSelectModel={(option) => {
            // A ref is enough, because nothing on the screen depends on it and only save reads it.
            isModelPicked.current = true;
            // choiceOf returns model and provider together, so the edit cannot pair the new model
            // with the previous provider.
            form.edit(() => ({ model: choiceOf(option) }));
          }}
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
            onValueChange={([value = temperature]) => form.edit(() => ({ temperature: value }))}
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
          <Switch
            id="read-aloud"
            checked={readAloud}
            onCheckedChange={(isOn) => form.edit(() => ({ readAloud: isOn }))}
          />
        </SettingsField>
      </SettingsSection>
      {form.outcome.line}
      <SettingsActions>
        <SettingsActionButton tone="primary" type="submit" busy={form.isSaving}>
          Save Changes
        </SettingsActionButton>
      </SettingsActions>
    </form>
  );
}

/**
 * The dialog is mounted once, in the operators' section, but the same button element is used
 * twice: in that section's header and beside Retry when model lists fail. That is why the open
 * state lives here and not in either place.
 */
export function AISettingsPanel() {
  const isOperator = isOwnerOrAdminRole(useAuth().role);
  const [isDiagnosticsOpen, setDiagnosticsOpen] = useState(false);
  // For everyone else this is false, which React renders as nothing, so ListFailures needs no role
  // check of its own.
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
