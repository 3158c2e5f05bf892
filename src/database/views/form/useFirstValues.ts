import { useQuery } from '@tanstack/react-query';
import { useStore } from 'zustand';
import { getPage } from '../../../data/pages/pageApi';
import type { DatabaseRow, RowProperties } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { defaultTemplateIdOf } from '../../session/databaseBlock';
import { useDatabaseSession } from '../../session/session';

/** The values of a template. One that was deleted gives none, and neither does it to a new row. */
async function readTemplate(id: string): Promise<RowProperties> {
  try {
    const { properties, in_trash } = await getPage(id);
    return in_trash ? {} : properties;
  } catch (error) {
    if (asRecord(error).status === 404) return {};
    throw error;
  }
}

/** What a new row of the view begins with, as a row; nothing until its template is known. */
export function useFirstValues() {
  const { host, actions } = useDatabaseSession();
  const templateId = useStore(host, defaultTemplateIdOf);
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ['default template', templateId],
    queryFn: () => readTemplate(templateId ?? ''),
    enabled: templateId !== null,
    staleTime: 0,
    gcTime: 0,
    retry: false,
    networkMode: 'always',
  });
  const isKnown = templateId === null || data !== undefined;
  const first: DatabaseRow | null = isKnown ? { id: '', properties: actions.getFirstValues(data) } : null;
  return { first, error, isFetching, refetch };
}
