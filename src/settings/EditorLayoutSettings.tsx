/*
 * Lets the user pick one of three page widths and stores the choice in the user settings.
 * useSettingsForm supplies the stored width and holds the edited one, and picking an option
 * changes only the form. SettingsForm runs `save` on submit, which is the one place here that
 * calls updateSettings.
 */
import { PanelsTopLeft } from 'lucide-react';
import { useSettings } from '../core/settings/SettingsProvider';
import { type EditorLayout, normalizeEditorLayout } from '../core/settings/userSettings';
import { useSettingsForm } from '../data/autosave/useSettingsForm';
import { cx } from '../kit/cx';
import { SettingsPanel, SettingsSection } from '../kit/SettingsPanel';
import { SettingsForm } from './SettingsForm';
import styles from './settings.module.css';

/**
 * The order here is the order on screen. Each id serves both as the stored value and as the
 * sketch's data-width, so a renamed id affects both.
 */
const EDITOR_LAYOUT_OPTIONS: readonly { id: EditorLayout; label: string; description: string }[] = [
  { id: 'comfortable', label: 'Comfortable', description: 'A centered reading column for writing-heavy pages.' },
  { id: 'wide', label: 'Wide', description: 'More room for mixed pages with tables and rich blocks.' },
  { id: 'full', label: 'Full', description: 'Use the available workspace for database-heavy pages.' },
];

export function EditorLayoutSettings() {
  const { updateSettings } = useSettings();
  const form = useSettingsForm('editor-layout', {
    keys: ['editorPageWidth'],
    // A radio is checked only when its id equals the form's value. Normalizing first matters
    // because a stored value outside the three ids would leave no option selected.
    read: ({ editorPageWidth }) => ({ editorPageWidth: normalizeEditorLayout(editorPageWidth) }),
  });
  // The radios are controlled by this value. After a click on Wide, form.edit is given 'wide';
  // once the form's values carry it, that option alone is checked and marked as selected.
  const chosen = form.values.editorPageWidth;
  const save = async () => {
    // The success line has to wait for the update. If that rejects, the line is skipped and the
    // error goes on to form.submit, which was handed this function.
    await updateSettings(form.values);
    form.outcome.succeed('Editor layout saved.');
  };

  return (
    <SettingsPanel
      icon={<PanelsTopLeft />}
      title="Editor Layout"
      description="Choose how much horizontal workspace TalvoDocs pages use."
    >
      <SettingsForm form={form} saveLabel="Save Layout" onSave={save}>
        <SettingsSection
          title="Page Width"
          description="Comfortable keeps text readable; Wide and Full reduce side gutters for databases and dashboards."
        >
          <div className={styles.widths} role="radiogroup" aria-label="Editor page width">
            {EDITOR_LAYOUT_OPTIONS.map(({ id, label, description }) => (
              <label key={id} className={cx(styles.width, id === chosen && 'is-selected')}>
                <span className={styles.sketch} data-width={id} aria-hidden />
                <input
                  type="radio"
                  name="editor-page-width"
                  value={id}
                  aria-label={label}
                  checked={id === chosen}
                  onChange={() => form.edit(() => ({ editorPageWidth: id }))}
                />
                <strong>{label}</strong>
                <small>{description}</small>
              </label>
            ))}
          </div>
        </SettingsSection>
      </SettingsForm>
    </SettingsPanel>
  );
}
