import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { followLinks, onLinksChanged } from '../../../data/computed/RelationEngine';
import { followRowSync } from '../../../data/live/rowSyncEvents';
import type { ComputedValue, DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { asRecord } from '../../../shared/json';

/** How long a cell in a view waits for the row query before it loads its own value. */
const QUERY_GRACE_MS = 1500;

/** Changes of related rows often come together. */
const FOLLOW_DELAY_MS = 200;

/** A row that was just created has no links, and may not be stored yet. */
export const isNewRow = ({ properties }: DatabaseRow): boolean => asRecord(properties._uiState).isNew === true;

interface ComputedCellOptions {
  rowId: string;
  /** The value that came with the row, or that needs no request. */
  known: ComputedValue | undefined;
  /** Everything besides links that the value depends on; a change drops what was loaded. */
  inputs: unknown;
  isExpected: boolean | undefined;
  /** The row's properties. What those relate to counts in its computed values. */
  schema: (() => readonly SchemaProperty[]) | undefined;
  load: () => Promise<ComputedValue>;
  /** Loads again quietly this long after each result. */
  refreshMs?: number;
}

/** The value of a computed cell: the known one, else a loaded one. It follows the row's links and can be refreshed. */
export function useComputedValue({ rowId, known, inputs, isExpected, schema, load, refreshMs }: ComputedCellOptions) {
  const basis = JSON.stringify([rowId, known, inputs]);
  const [loaded, setLoaded] = useState<{ knownAt: Date; result: ComputedValue; at: Date; tookMs: number } | null>(null);
  const [isLoading, setLoading] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the known value is as old as what it was computed from
  const knownAt = useMemo(() => new Date(), [basis]);
  const requests = useRef(0);
  // Compared by time, as the same basis comes back when a link that was added is gone again.
  const current = loaded?.knownAt === knownAt ? loaded : null;
  const result = current?.result ?? known;

  async function compute({ isQuiet = false } = {}): Promise<void> {
    requests.current += 1;
    const request = requests.current;
    if (!isQuiet) setLoading(true);
    const startedAt = Date.now();
    const next = await load().catch((error: unknown) => ({ error: errorText(error, 'Unknown error') }));
    if (request !== requests.current) return;
    setLoaded({ knownAt, result: next, at: new Date(), tookMs: Date.now() - startedAt });
    setLoading(false);
  }
  const computeQuietly = useEffectEvent(() => void compute({ isQuiet: true }));

  const delay = !result ? (isExpected ? QUERY_GRACE_MS : 0) : result.error ? undefined : refreshMs;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new basis or result starts the wait again
  useEffect(() => {
    if (delay === undefined) return;
    const timer = setTimeout(computeQuietly, delay);
    return () => clearTimeout(timer);
  }, [delay, basis, current]);

  const readAgain = useEffectEvent(() => known === undefined && computeQuietly());
  const isRelated = useEffectEvent(
    (databaseId: string) =>
      schema?.().some(({ property_config: config }) => config.database_id === databaseId) ?? false,
  );
  useEffect(() => {
    const onLinks = (rowIds: readonly string[]) => rowIds.includes(rowId) && computeQuietly();
    // A view asks for all its rows again.
    if (isExpected) return onLinksChanged(onLinks);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(readAgain, FOLLOW_DELAY_MS);
    };
    const stops = [
      followLinks(onLinks, readSoon),
      followRowSync(({ databaseId }) => isRelated(databaseId) && readSoon(), readSoon),
    ];
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [rowId, isExpected]);

  return {
    result,
    isLoading,
    computedAt: current?.at ?? knownAt,
    tookMs: current?.tookMs ?? 0,
    refresh: () => void compute(),
  };
}
