import { Brain, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { registerAccountDraft } from '../../core/accountCaches';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { cx } from '../../kit';
import { SettingsActionButton, SettingsPanel } from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { MindraForm } from './MindraForm';
import styles from './Mindras.module.css';
import { createMindraEditor, hasUnsavedEdits, type MindraEditor } from './mindraEditor';

/** The editor whose text is not saved yet. It outlives the panel: people look things up in other settings. */
let unsaved: MindraEditor | null = null;

function keepUnsaved(editor: MindraEditor | null): void {
  if (unsaved && unsaved !== editor) setLeaveGuard(unsaved, false);
  if (editor) setLeaveGuard(editor, true);
  unsaved = editor;
}

registerAccountDraft(
  () => unsaved,
  (editor = null) => keepUnsaved(editor),
);

export function MindraProfilesPanel() {
  const [editor] = useState(() => unsaved ?? createMindraEditor());
  const items = useStore(editor.store, (state) => state.items);
  const edits = useStore(editor.store, (state) => state.edits);
  const loading = useStore(editor.store, (state) => state.loading);
  const selectedId = useStore(editor.store, (state) => state.openId);
  const loadFailure = useStore(editor.store, (state) => state.loadFailure);
  const hasUnsaved = useStore(editor.store, hasUnsavedEdits);
  useEffect(() => void editor.load(), [editor]);
  useEffect(() => keepUnsaved(hasUnsaved ? editor : null), [editor, hasUnsaved]);

  return (
    <SettingsPanel
      className={cx('mindra-settings-panel', styles.panel)}
      icon={<Brain />}
      title="Mindras"
      description="Create reusable AI profiles for TalvoMindra and the Outlook add-in."
      actions={
        <SettingsActionButton
          onClick={() => {
            editor.open();
            document.getElementById('mindra-name')?.focus();
          }}
        >
          <Plus aria-hidden />
          New Mindra
        </SettingsActionButton>
      }
    >
      <div className={cx('mindra-settings-grid', styles.grid)}>
        <section className={cx('mindra-list-panel', styles.list)} aria-label="Saved Mindras">
          {loadFailure !== null ? (
            <StateLine state="failed" retryText="Retry" onRetry={editor.load}>
              {loadFailure}
            </StateLine>
          ) : (
            items.length === 0 && (
              <StateLine state={loading ? 'loading' : 'empty'}>
                {loading ? 'Loading Mindras...' : 'No Mindras yet.'}
              </StateLine>
            )
          )}
          {items.map((item) => (
            <button
              key={item.id}
              type="button"
              className={cx('mindra-list-item', item.id === selectedId && 'is-active', styles.item)}
              aria-current={item.id === selectedId}
              onClick={() => item.id !== selectedId && editor.open(item)}
            >
              <strong>{item.name}</strong>
              <span>{item.description || 'No description'}</span>
              <span>{[item.scopes.app && 'App', item.scopes.outlook && 'Outlook'].filter(Boolean).join(' + ')}</span>
              {edits[item.id] && item.id !== selectedId && <span>Changes not saved yet</span>}
            </button>
          ))}
        </section>
        <MindraForm editor={editor} />
      </div>
    </SettingsPanel>
  );
}
