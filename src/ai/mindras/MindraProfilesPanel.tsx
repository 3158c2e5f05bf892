/*
 * Shows the saved Mindras beside the form for the open one. A single editor store backs both: the
 * list opens items in it and MindraForm edits them. A module variable holds on to the editor while
 * it has unsaved edits or chosen files, so a panel that is mounted again continues with the same
 * store. The account draft registered here packs the edits and the open id and can rebuild an
 * editor from them.
 */
import { Brain, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { registerAccountDraft } from '../../data/autosave/accountDrafts';
import { cx } from '../../kit';
import { SettingsActionButton, SettingsPanel } from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { MindraForm } from './MindraForm';
import styles from './Mindras.module.css';
import { createMindraEditor, hasUnsavedEdits, type MindraEditor, type MindraEditorState } from './mindraEditor';

/** The editor whose text is not saved yet. It outlives the panel: people look things up in other settings. */
let unsaved: MindraEditor | null = null;

/**
 * Only edits and openId go into the draft. The items come from load() again, and chosen files and
 * the draft prompt are not packed.
 */
const noteChange = registerAccountDraft<MindraEditor | null, Pick<MindraEditorState, 'edits' | 'openId'>>('mindras', {
  read: () => unsaved,
  show: (editor = null) => {
    unsaved = editor;
  },
  pack: (editor) => {
    if (!editor) return [];
    const { edits, openId } = editor.store.getState();
    return [{ edits, openId }];
  },
  unpack([begun]) {
    const editor = createMindraEditor();
    // This merges over the defaults, so the items stay empty until load() runs. An empty pack
    // gives no `begun` and leaves a fresh editor.
    editor.store.setState(begun ?? {});
    return editor;
  },
});

export function MindraProfilesPanel() {
  // Picked once per mount: the panel keeps this editor even after the effect below has set
  // `unsaved` to null.
  const [editor] = useState(() => unsaved ?? createMindraEditor());
  const items = useStore(editor.store, (state) => state.items);
  const edits = useStore(editor.store, (state) => state.edits);
  const loading = useStore(editor.store, (state) => state.loading);
  const selectedId = useStore(editor.store, (state) => state.openId);
  const loadFailure = useStore(editor.store, (state) => state.loadFailure);
  const hasUnsaved = useStore(editor.store, hasUnsavedEdits);
  // An effect may return only a cleanup function, hence the void. A kept editor loads again too;
  // its edits are held apart from the items and survive that.
  useEffect(() => void editor.load(), [editor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each edit is a change of what is unsaved
  useEffect(() => {
    // Once nothing is unsaved the editor is let go, and the next mount creates a new one.
    unsaved = hasUnsaved ? editor : null;
    noteChange();
  }, [editor, hasUnsaved, edits]);

  // A click on the item that is already open must do nothing, because open() with the same id
  // drops its edits.
  return (
    <SettingsPanel
      className={cx('mindra-settings-panel', styles.panel)}
      icon={<Brain />}
      title="Mindras"
      description="Create reusable AI profiles for TalvoMindra and the Outlook add-in."
      actions={
        <SettingsActionButton
          onClick={() => {
            // Without an item this opens the empty id. The name field is drawn for new and saved
            // Mindras alike, so it can take the focus at once.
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
