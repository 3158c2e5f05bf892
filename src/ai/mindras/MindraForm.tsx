/*
 * Draws the form for the open Mindra: its texts, scopes, knowledge files, AI draft prompt and the
 * save and delete buttons. Both components read the editor's store and get the shown values from
 * formOf, so no field keeps a state of its own. Typing in the Mindra's fields goes through
 * editor.edit, while the draft prompt and the chosen files are written to the store directly.
 * Results of the async actions come back through the same store, as busy flags and an outcome that
 * the footer shows.
 */
import { FileText, Sparkles } from 'lucide-react';
import { type MouseEvent, useRef } from 'react';
import { useStore } from 'zustand';
import { Checkbox, cx, Input, Textarea } from '../../kit';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsSection,
  SettingsStatus,
} from '../../kit/SettingsPanel';
import styles from './Mindras.module.css';
import { formOf, type MindraEditor } from './mindraEditor';
import { describeMindraIndexState } from './mindraService';

/**
 * With `as const` the first entries keep the types 'app' and 'outlook', which lets them index
 * form.scopes below; widened to string they would not fit.
 */
const SCOPES = [
  ['app', 'Use in app'],
  ['outlook', 'Sync to Outlook'],
] as const;

/**
 * Choosing and uploading are two steps: the picker only fills chosenFiles, and editor.upload sends
 * them. Uploading needs a saved Mindra; with an empty openId the editor sets an error outcome and
 * sends nothing.
 */
function KnowledgeFiles({ editor }: { editor: MindraEditor }) {
  const state = useStore(editor.store);
  const { chosenFiles, uploading, saving } = state;
  const { files } = formOf(state);
  const picker = useRef<HTMLInputElement>(null);
  // The file input is hidden, so the first button opens it through the ref. Upload also counts as
  // busy while nothing is chosen and while a save runs, because that save may give the Mindra
  // another id.
  return (
    <SettingsSection
      className="mindra-files-panel"
      title="Knowledge files"
      description="Upload reference files this Mindra can use as configuration context."
    >
      <SettingsActions className="mindra-file-upload-row">
        <input
          ref={picker}
          id="mindra-knowledge-files"
          type="file"
          aria-label="Knowledge files"
          multiple
          hidden
          onChange={({ target }) => {
            // The FileList must be copied before the reset below, which empties it. A new choice
            // replaces the earlier one and does not add to it.
            editor.store.setState({ chosenFiles: [...(target.files ?? [])] });
            // Browsers fire change only when the selection differs, so without this reset the same
            // file could not be chosen twice in a row.
            target.value = '';
          }}
        />
        <SettingsActionButton onClick={() => picker.current?.click()}>Choose files</SettingsActionButton>
        <SettingsActionButton busy={uploading || saving || chosenFiles.length === 0} onClick={editor.upload}>
          {uploading ? 'Uploading...' : 'Upload files'}
        </SettingsActionButton>
      </SettingsActions>
      {chosenFiles.length > 0 && (
        <output className={cx('mindra-pending-files', styles.note)} aria-label="Selected files">
          {chosenFiles.map(({ name }) => name).join(', ')}
        </output>
      )}
      <ul className={cx('mindra-file-list', styles.files)} aria-label="Uploaded knowledge files">
        {files.length === 0 && <li className={styles.note}>No knowledge files uploaded.</li>}
        {files.map((file) => (
          <li key={file.id} className="mindra-file-item">
            <FileText aria-hidden />
            <span>{file.name}</span>
            <small>{describeMindraIndexState(file)}</small>
          </li>
        ))}
      </ul>
    </SettingsSection>
  );
}

export function MindraForm({ editor }: { editor: MindraEditor }) {
  const state = useStore(editor.store);
  const { items, draftPrompt, outcome, saving, drafting } = state;
  const form = formOf(state);
  // Ties one text field to the form. The id matches the htmlFor of its label, and a change passes
  // on a single key: typing "Pen" as the name calls editor.edit({ name: 'Pen' }) and leaves the
  // other fields alone.
  const bind = (key: 'name' | 'description' | 'instructions') => ({
    id: `mindra-${key}`,
    value: form[key],
    onChange: ({ target }: { target: { value: string } }) => editor.edit({ [key]: target.value }),
  });

  // The next Mindra takes this one's place: neither a slow double click nor a held key may delete that too.
  const saveButton = useRef<HTMLButtonElement>(null);
  // The event's detail is the click count: 0 from the keyboard, 1 for a first click, 2 for the
  // second of a double click, which is therefore ignored. Focus goes to Save either way.
  const remove = (event: MouseEvent) => {
    if (event.detail <= 1) void editor.remove();
    saveButton.current?.focus();
  };

  // The heading takes the stored name from items, so it does not change while the name is typed.
  // Delete is shown only with an id, since a new Mindra has nothing stored. Saving and deleting
  // share the saving flag, so either one marks both buttons busy.
  return (
    <form
      className={cx('mindra-editor-panel', styles.form)}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a new page.
        event.preventDefault();
        // The promise can be dropped, because the editor turns a failure into an outcome and does
        // not reject.
        void editor.save();
      }}
    >
      <div>
        <h3 className="settings-section-title">{items.find(({ id }) => id === form.id)?.name ?? 'New Mindra'}</h3>
        <p className={styles.note}>The instructions below are appended to AI prompts when this Mindra is active.</p>
      </div>
      <SettingsField
        className={cx('mindra-ai-draft-panel', styles.draft)}
        label="AI draft prompt"
        htmlFor="mindra-ai-prompt"
      >
        <Textarea
          id="mindra-ai-prompt"
          placeholder="Describe the profile you want, the work it should help with, and any tone or rules you care about."
          value={draftPrompt}
          onChange={({ target }) => editor.store.setState({ draftPrompt: target.value })}
        />
        <SettingsActions>
          <SettingsActionButton busy={drafting || saving} onClick={editor.draft}>
            <Sparkles aria-hidden />
            {drafting ? 'Generating...' : 'Generate with AI'}
          </SettingsActionButton>
        </SettingsActions>
      </SettingsField>
      <SettingsField label="Name" htmlFor="mindra-name">
        <Input {...bind('name')} placeholder="Client Voice" required maxLength={200} />
      </SettingsField>
      <SettingsField label="Description" htmlFor="mindra-description">
        <Input {...bind('description')} placeholder="How this profile should be used" />
      </SettingsField>
      <SettingsField label="Instructions" htmlFor="mindra-instructions">
        <Textarea
          {...bind('instructions')}
          placeholder="Tone, rules, context, examples, and constraints"
          rows={6}
          required
        />
      </SettingsField>
      <fieldset className={cx('mindra-scope-row', styles.scopes)} aria-label="Mindra availability">
        {SCOPES.map(([scope, label]) => (
          <label key={scope} htmlFor={`mindra-scope-${scope}`}>
            <Checkbox
              id={`mindra-scope-${scope}`}
              checked={form.scopes[scope]}
              onCheckedChange={(isOn) => editor.edit({ scopes: { [scope]: isOn } })}
            />
            {label}
          </label>
        ))}
      </fieldset>
      <KnowledgeFiles editor={editor} />
      <div className={cx('settings-footer', styles.footer)}>
        {outcome && <SettingsStatus type={outcome.type}>{outcome.text}</SettingsStatus>}
        <SettingsActions>
          {form.id && (
            <SettingsActionButton tone="danger" busy={saving} data-once onClick={remove}>
              Delete
            </SettingsActionButton>
          )}
          <SettingsActionButton ref={saveButton} tone="primary" type="submit" busy={saving}>
            Save Mindra
          </SettingsActionButton>
        </SettingsActions>
      </div>
    </form>
  );
}
