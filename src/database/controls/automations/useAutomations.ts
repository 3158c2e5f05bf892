/*
 * Combines three sources into the one draft that the builder shows: the saved list from the
 * service, the automation opened in this component, and the unsaved edits kept by database in a
 * store. The draft is worked out anew at each render, so an edit only has to update the store. A
 * successful save or deletion writes the cached list and then opens an automation, which drops the
 * edits.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useStore } from 'zustand';
import { ApiError } from '../../../core/backend/apiRequest';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { differences } from '../../../data/autosave/useUnsavedForm';
import { DatabaseAutomationService as service } from '../../../data/databases/DatabaseAutomationService';
import type { DatabaseAutomation } from '../../../shared/automationRecords';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { createDefaultAutomation, prepareAutomationDraft } from './automationDrafts';
import { runHistoryKey } from './RunHistory';
import { dropUnsavedAutomation, keepUnsavedAutomation, unsavedAutomations } from './unsavedAutomations';

/** The saved automations of a database and the one draft being edited. */
export function useAutomations(databaseId: string, properties: readonly SchemaProperty[]) {
  const { showNotification } = useNotification();
  const client = useQueryClient();
  const queryKey = ['automations', databaseId];
  const list = useQuery({
    queryKey,
    queryFn: () => service.listAutomations(databaseId),
    retry: false,
    gcTime: 0,
    networkMode: 'always',
    refetchOnReconnect: true,
  });
  const saved = list.data ?? [];
  const [opened, setOpened] = useState<DatabaseAutomation | null>(null);
  const unsaved = useStore(unsavedAutomations, (drafts) => drafts.get(databaseId));
  // Unsaved work comes first, then what was opened here, then the first saved one. With none of
  // these, the draft is a new automation.
  const chosen = unsaved?.opened ?? opened ?? saved[0];
  const stored = saved.find(({ id }) => id === chosen?.id);
  // The list entry wins over the copy taken at opening. If a refetch brings the name "B" while
  // only the status was edited, the draft shows "B" with the edited status.
  const shown = stored ?? chosen;
  const draft = prepareAutomationDraft(shown && { ...shown, ...unsaved?.edits }, databaseId, properties);
  // The edits must go as well, because they take precedence over what is opened.
  const open = (automation: DatabaseAutomation | null) => {
    setOpened(automation);
    dropUnsavedAutomation(databaseId);
  };
  // Opens a real object, since null would fall back to the first saved automation.
  const startNew = () => open(createDefaultAutomation(databaseId));
  const onFailure = (verb: string) => (error: Error) =>
    showNotification({ message: `Could not ${verb} automation: ${errorText(error, 'Unknown error')}`, type: 'error' });

  const save = useMutation({
    mutationFn: () =>
      draft.id
        ? service.updateAutomation(draft.id, differences(draft, stored ?? {}))
        : service.createAutomation(databaseId, draft),
    onSuccess: (stored) => {
      const replaced = saved.map((one) => (one.id === stored.id ? stored : one));
      // If no entry had the id, the answer is not in the mapped list and is appended: a and b with
      // an answer c become a, b, c.
      client.setQueryData(queryKey, replaced.includes(stored) ? replaced : [...saved, stored]);
      open(stored);
      void client.invalidateQueries({ queryKey: runHistoryKey(stored.id) });
      showNotification({ message: 'Automation saved', type: 'success' });
    },
    onError(error) {
      onFailure('save')(error);
      // After any other failure the draft and its edits stay as they are for another try.
      if (!(error instanceof ApiError && error.status === 404)) return;
      // Somebody has deleted it meanwhile: the next save makes a new one of what is written here.
      keepUnsavedAutomation(databaseId, { opened: { ...draft, id: undefined }, edits: {} });
      void list.refetch();
    },
  });
  const remove = useMutation({
    mutationFn: service.deleteAutomation,
    onSuccess: (_, id) => {
      const remaining = saved.filter((one) => one.id !== id);
      client.setQueryData(queryKey, remaining);
      open(remaining[0] ?? createDefaultAutomation(databaseId));
      showNotification({ message: 'Automation deleted', type: 'success' });
    },
    onError: onFailure('delete'),
  });

  return {
    saved,
    draft,
    isLoading: list.isPending,
    loadError: list.data ? null : list.error,
    isSaving: save.isPending || remove.isPending,
    reload: () => void list.refetch(),
    // An unknown id opens null, which leads back to the first saved automation.
    openSaved: (id: string) => open(saved.find((one) => one.id === id) ?? null),
    change: (patch: Partial<DatabaseAutomation>) =>
      keepUnsavedAutomation(databaseId, { opened: draft, edits: { ...unsaved?.edits, ...patch } }),
    startNew,
    save: () => save.mutate(),
    remove: () => (draft.id ? remove.mutate(draft.id) : startNew()),
  };
}
