/*
 * Holds the sort choices for related rows and puts a row's links in the chosen order. The default
 * order leaves the list as it came and titles are compared locally; the other orders fetch all
 * related pages and take over their positions.
 */
import { useEffect, useState } from 'react';
import { RelationEngine } from '../../../data/computed/RelationEngine';
import type { RelatedRowRef } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';

export const RELATION_SORT_OPTIONS = (
  [
    ['Newest first', 'created_time', 'desc'],
    ['Oldest first', 'created_time', 'asc'],
    ['Recently edited', 'last_edited_time', 'desc'],
    ['Title A-Z', 'title', 'asc'],
    ['Title Z-A', 'title', 'desc'],
  ] as const
).map(([label, sortBy, sortOrder]) => ({ label, value: `${sortBy}-${sortOrder}`, order: { sortBy, sortOrder } }));

/** The order in which links come with their row. */
export const DEFAULT_RELATION_SORT = 'created_time-desc';

export const orderOfSort = (sort: string) => RELATION_SORT_OPTIONS.find(({ value }) => value === sort)?.order;

const collator = new Intl.Collator('en');

/** A row's links in the chosen order. They come without their times, so an order by time is asked of the server. */
export function useSortedRelations(
  rowId: string,
  propertyId: string,
  related: readonly RelatedRowRef[],
  sort: string,
): readonly RelatedRowRef[] {
  const [places, setPlaces] = useState<ReadonlyMap<string, number>>();
  const order = orderOfSort(sort);
  const isByName = order?.sortBy === 'title';
  // Empty when no request is needed. Otherwise the text lets the effect compare lists by content,
  // as the array may be new on each render.
  const links = sort === DEFAULT_RELATION_SORT || isByName ? '' : JSON.stringify(related);
  useEffect(() => {
    if (!links) return;
    let isCurrent = true;
    RelationEngine.getAllRelatedPages(rowId, propertyId, { ...orderOfSort(sort), useCache: false }).then(
      (results) => isCurrent && setPlaces(new Map(results.map(({ id }, place) => [id, place]))),
      (error: unknown) => logger.error('Error sorting related pages:', error),
    );
    // An answer that arrives after the sort or the links have changed is ignored.
    return () => {
      isCurrent = false;
    };
  }, [rowId, propertyId, sort, links]);
  if (isByName) {
    const direction = order.sortOrder === 'asc' ? 1 : -1;
    return related.toSorted((one, other) => direction * collator.compare(one.name, other.name));
  }
  // Until the first answer the links keep their given order; after a switch, the previous places
  // apply until the new ones arrive.
  if (!links || !places) return related;
  // A link without a place goes last: with 3 places it gets 3.
  const placeOf = ({ id }: RelatedRowRef) => places.get(id) ?? places.size;
  return related.toSorted((one, other) => placeOf(one) - placeOf(other));
}
