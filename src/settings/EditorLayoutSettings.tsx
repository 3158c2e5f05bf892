import { PanelsTopLeft } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useSettings } from '../core/settings/SettingsProvider';
import { type EditorLayout, normalizeEditorLayout } from '../core/settings/userSettings';
import { cx } from '../kit/cx';
import { SettingsActionButton, SettingsActions, SettingsPanel, SettingsSection } from '../kit/SettingsPanel';
import { useOutcome } from '../kit/useOutcome';
import { errorText } from '../shared/errorText';
import styles from './settings.module.css';

const EDITOR_LAYOUT_OPTIONS: readonly { id: EditorLayout; label: string; description: string }[] = [
  { id: 'comfortable', label: 'Comfortable', description: 'A centered reading column for writing-heavy pages.' },
  { id: 'wide', label: 'Wide', description: 'More room for mixed pages with tables and rich blocks.' },
  { id: 'full', label: 'Full', description: 'Use the available workspace for database-heavy pages.' },
];

export function EditorLayoutSettings() {
  const { settings, updateSettings } = useSettings();
  const current = normalizeEditorLayout(settings.editorPageWidth);
  // A width that arrives from the server or another window replaces an unsaved pick.
  const [pick, setPick] = useState({ over: current, width: current });
  if (pick.over !== current) setPick({ over: current, width: current });
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();

  const save = async (event: FormEvent) => {
    event.preventDefault();
    outcome.clear();
    setSaving(true);
    try {
      await updateSettings({ editorPageWidth: pick.width });
      outcome.succeed('Editor layout saved.');
    } catch (error) {
      outcome.fail(`Save failed: ${errorText(error, 'Unknown error')}`);
    } finally {
      setSaving(false);
    }
  };

  return (
    <SettingsPanel
      icon={<PanelsTopLeft />}
      title="Editor Layout"
      description="Choose how much horizontal workspace TalvoDocs pages use."
    >
      <form className={styles.form} onSubmit={save}>
        <SettingsSection
          title="Page Width"
          description="Comfortable keeps text readable; Wide and Full reduce side gutters for databases and dashboards."
        >
          <div className={styles.widths} role="radiogroup" aria-label="Editor page width">
            {EDITOR_LAYOUT_OPTIONS.map(({ id, label, description }) => (
              <label key={id} className={cx(styles.width, id === pick.width && 'is-selected')}>
                <span className={styles.sketch} data-width={id} aria-hidden />
                <input
                  type="radio"
                  name="editor-page-width"
                  value={id}
                  aria-label={label}
                  checked={id === pick.width}
                  onChange={() => {
                    setPick({ over: current, width: id });
                    outcome.clear();
                  }}
                />
                <strong>{label}</strong>
                <small>{description}</small>
              </label>
            ))}
          </div>
        </SettingsSection>
        {outcome.line}
        <SettingsActions>
          <SettingsActionButton type="submit" tone="primary" disabled={isSaving}>
            {isSaving ? 'Saving...' : 'Save Layout'}
          </SettingsActionButton>
        </SettingsActions>
      </form>
    </SettingsPanel>
  );
}
