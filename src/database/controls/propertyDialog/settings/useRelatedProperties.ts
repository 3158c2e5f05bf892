/*
 * Loads the properties of another database for the settings forms, fetching them anew on each
 * mount because nothing is kept in the cache after use.
 */
import { useQuery } from '@tanstack/react-query';
import { DatabaseService } from '../../../../data/databases/DatabaseService';
import { logged } from '../../../../data/logged';
import type { SchemaProperty } from '../../../../shared/databaseTypes';
import { nonEmptyText } from '../../../../shared/json';

/** The properties of a related database; empty while they load, and after a failure. */
export function useRelatedProperties(databaseId: unknown, failureLog: string): readonly SchemaProperty[] {
  // Settings are untyped, so whatever is not usable text becomes an empty id, which turns the
  // query off.
  const id = nonEmptyText(databaseId) ?? '';
  const { data = [] } = useQuery({
    queryKey: ['related-properties', id],
    queryFn: () => logged(failureLog, () => DatabaseService.getDatabasePropertiesForRollup(id)),
    enabled: id !== '',
    staleTime: 0,
    gcTime: 0,
  });
  return data;
}
