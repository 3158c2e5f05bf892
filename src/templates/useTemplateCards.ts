/*
 * Loads template cards through a query and edits that query's cached list after each successful
 * change, so the gallery follows without another fetch. Setting a default and removing pass
 * through run, which tracks the action in progress and logs failures, while create lets its errors
 * reach the caller.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { READ_ONCE } from '../core/backend/queryOptions';
import { logged } from '../data/logged';
import { TemplateService } from '../data/templates/TemplateService';
import { logger } from '../shared/logger';
import { type TemplateCardData, toTemplateCard } from './templateCards';

export interface RunningAction {
  kind: 'default' | 'delete';
  templateId: string;
}

/** The templates of the gallery, loaded anew at each opening, and what can be done to those of a database. */
export function useTemplateCards(databaseId: string | undefined, onDefaultChange?: (id: string | null) => void) {
  const queryKey = ['templates', databaseId];
  const client = useQueryClient();
  const query = useQuery({
    queryKey,
    // Records become cards before they are cached, so change edits cards, not records.
    queryFn: async () =>
      (await logged('Failed to fetch templates:', () => TemplateService.getTemplates(databaseId))).map(toTemplateCard),
    ...READ_ONCE,
  });
  const [running, setRunning] = useState<RunningAction | null>(null);
  const change = (edit: (cards: TemplateCardData[]) => TemplateCardData[]) =>
    client.setQueryData<TemplateCardData[]>(queryKey, (cards = []) => edit(cards));

  // The catch settles a rejected work, so running is cleared after a failure too, and the returned
  // promise does not tell the caller whether the work succeeded.
  async function run(action: RunningAction, failure: string, work: () => Promise<void>): Promise<void> {
    setRunning(action);
    await work().catch((error: unknown) => logger.error(failure, error));
    setRunning(null);
  }

  return {
    cards: query.data ?? [],
    isLoading: query.isFetching,
    hasFailed: query.isError,
    reload: () => void query.refetch(),
    running,

    setDefault: ({ id }: TemplateCardData) =>
      run({ kind: 'default', templateId: id }, 'Failed to set default template:', async () => {
        if (!databaseId) return;
        // The service goes first: if it rejects, the steps below are skipped and the list keeps
        // its old default.
        await TemplateService.setDefaultTemplate(databaseId, id);
        // Every card is rewritten, which also clears the former default: with a marked among a, b
        // and c, choosing c leaves only c marked.
        change((cards) => cards.map((card) => ({ ...card, isDefault: card.id === id })));
        onDefaultChange?.(id);
      }),

    remove: ({ id, isDefault }: TemplateCardData) =>
      run({ kind: 'delete', templateId: id }, 'Failed to delete template:', async () => {
        await TemplateService.deleteTemplate(id);
        change((cards) => cards.filter((card) => card.id !== id));
        if (isDefault) onDefaultChange?.(null);
      }),

    async create(name: string, description: string): Promise<void> {
      if (!databaseId) return;
      const fields = { name, description, content: [], properties: {}, icon: '📄' };
      const template = await TemplateService.createDatabaseTemplate(databaseId, fields);
      // An answer without an id counts as a failure, since setDefault and remove both find their
      // template by id.
      if (!template?.id) throw new Error('Template creation was not confirmed');
      change((cards) => [toTemplateCard(template), ...cards]);
    },
  };
}
