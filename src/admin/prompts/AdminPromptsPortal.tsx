/*
 * Loads the stored prompt overrides and lets an admin edit, save, publish and preview them. The
 * outer component waits for the first read and then mounts the editor, which copies the loaded set
 * into two states: the set last known to be stored and the set being edited. The tabs for
 * overrides and presets change that one edited set, so a single save covers both. Saving sends the
 * difference between the two states, and publishing saves first when they differ.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { dequal } from 'dequal';
import { useState } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { useUnsavedForm } from '../../data/autosave/useUnsavedForm';
import { Button } from '../../kit/Button';
import { StatePanel } from '../../kit/States';
import { StatusBadge } from '../../kit/StatusBadge';
import { Tabs, TabsList, TabsPanel, TabsTab } from '../../kit/Tabs';
import { UnsavedOffer } from '../../kit/UnsavedOffer';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { type PromptOverrides, presetsOf } from '../../shared/promptOverrides';
import shared from '../admin.module.css';
import { localTime } from '../format';
import { TabHeader } from '../parts';
import { AdminPromptsApi, type StoredPrompts } from './AdminPromptsApi';
import { ComposePreview } from './ComposePreview';
import { OverridesEditor } from './OverridesEditor';
import { PresetsEditor } from './PresetsEditor';
import { findChanges, withChanges } from './promptEdits';
import { usePromptActivity } from './usePromptActivity';

/**
 * The badge's query and the publish action must use the same key, or a publish would not reach the
 * badge.
 */
const PUBLISHED_KEY = ['published-presets'];
const timeOrDash = (time: string | null | undefined) => (time ? localTime(time) : '—');

function PromptsEditor({ loaded }: { loaded: StoredPrompts }) {
  const queries = useQueryClient();
  const activity = usePromptActivity();
  // This is the baseline for finding changes. It moves on only after a successful save, so a
  // failed one leaves the edits still counted as unsaved.
  const [stored, setStored] = useState(loaded);
  const [overrides, setOverrides] = useState<PromptOverrides>(loaded.overrides);
  const { data: published } = useQuery({
    queryKey: PUBLISHED_KEY,
    queryFn: AdminPromptsApi.getPublishedInfo,
    ...READ_ONCE,
  });

  // The edited set goes in beside the stored one, both wrapped under the same field name, which is
  // also the name read back when an earlier draft is restored.
  const unsaved = useUnsavedForm('prompts', { overrides }, { overrides: stored.overrides });

  // Sends what differs from the baseline, then rebases. The overrides seen in here are those of
  // the render in which the button was pressed, while the updater's argument is the latest state.
  // If base was "A" at the press and "AB" by the time the reply came, the second comparison finds
  // that edit and lays it over the saved set.
  const store = async () => {
    const saved = await AdminPromptsApi.changeOverrides(findChanges(stored.overrides, overrides));
    setStored(saved);
    // An earlier draft holds the whole set: restored now, it would take back what has just been saved.
    unsaved.discard();
    // What was typed while the save was under way stays.
    setOverrides((now) => withChanges(saved.overrides, findChanges(overrides, now)));
  };

  const save = () =>
    activity.run('save', async () => {
      await store();
      return 'Overrides saved successfully';
    });

  // The order matters: a save that throws ends the action before anything is published, so a
  // snapshot is not taken without the edits on screen.
  const publish = () =>
    activity.run('publish', async () => {
      // The server publishes what is stored, and whoever presses the button means what they see.
      if (!dequal(overrides, stored.overrides)) await store();
      const snapshot = await AdminPromptsApi.publish();
      // Writing the result into the query cache updates the published badge at once, without
      // another request.
      queries.setQueryData(PUBLISHED_KEY, snapshot);
      return `Published successfully (v${snapshot.version})`;
    });

  // Both editors get the same set and the same setter, so an edit in one is part of what the other
  // spreads into its next change.
  const editor = { overrides, onChange: setOverrides, activity };
  // The compose panel stays mounted while another tab is open because its route, params, runtime
  // text and result live in its own state and would be lost on unmount.
  return (
    <>
      <TabHeader title="Admin Prompts Portal">
        <Button size="sm" title="Save overrides" busy={activity.isRunning('save')} onClick={save}>
          Save
        </Button>
        <Button
          variant="outline"
          size="sm"
          title="Snapshot current presets for the Outlook add-in"
          busy={activity.isRunning('publish')}
          onClick={publish}
        >
          {activity.isRunning('publish') ? 'Publishing…' : 'Publish'}
        </Button>
      </TabHeader>
      <div className={shared.row}>
        <StatusBadge>Block {stored.blockId ?? '—'}</StatusBadge>
        <StatusBadge>Updated {timeOrDash(stored.updatedAt)}</StatusBadge>
        <StatusBadge>
          Published v{published?.version ?? 0} • {timeOrDash(published?.updatedAt)}
        </StatusBadge>
        <span className={shared.small} role="status">
          {activity.busyText}
        </span>
      </div>
      {activity.line}
      <UnsavedOffer form={unsaved} onRestore={(earlier) => setOverrides(asRecord(earlier.overrides))} />
      <Tabs defaultValue="overrides">
        <TabsList aria-label="Prompts">
          <TabsTab value="overrides">Overrides</TabsTab>
          <TabsTab value="presets">Improve Draft Presets</TabsTab>
          <TabsTab value="compose">Compose Preview</TabsTab>
        </TabsList>
        <TabsPanel value="overrides">
          <OverridesEditor {...editor} />
        </TabsPanel>
        <TabsPanel value="presets">
          <PresetsEditor {...editor} />
        </TabsPanel>
        <TabsPanel value="compose" keepMounted>
          <ComposePreview presets={presetsOf(overrides)} activity={activity} />
        </TabsPanel>
      </Tabs>
    </>
  );
}

/** There is no editor before the stored set has been read: saving an empty one would wipe every prompt. */
export function AdminPromptsPortal() {
  const { data, error, refetch } = useQuery({
    queryKey: ['prompt-overrides'],
    queryFn: AdminPromptsApi.getOverrides,
    ...READ_ONCE,
  });
  // Data is checked before the error, so once a set has been read, a later failed read does not
  // replace the editor and drop its edits. The editor takes the loaded set as its initial state
  // alone, so new query data does not overwrite what is being typed.
  if (data) return <PromptsEditor loaded={data} />;
  if (!error) return <StatePanel state="loading" />;
  return (
    <StatePanel
      state="failed"
      title="AI prompts could not be loaded"
      text={errorText(error, 'Failed to load overrides')}
      onRetry={refetch}
    />
  );
}
