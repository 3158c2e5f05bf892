import { useQuery } from '@tanstack/react-query';
import { logged } from '../../data/logged';
import { getPageReaders } from '../../data/pages/pageReaders';
import { nameReaders, type PropertyReader } from '../../database/engine/formula/readerNames';

/** What would lack something without some pages, in words; empty where nothing would. `known` holds until the server answers. */
export function useReaderNames(pageIds: readonly string[], known: readonly PropertyReader[] = []): string {
  const { data: readers = known } = useQuery({
    queryKey: ['page-readers', pageIds],
    queryFn: () =>
      logged('Error looking for what reads a page:', async () =>
        (await Promise.all(pageIds.map(getPageReaders))).flat(),
      ),
    enabled: pageIds.length > 0,
    staleTime: 0,
    gcTime: 0,
  });
  return pageIds.length > 0 ? nameReaders(readers) : '';
}
