/*
 * Computes what the values of one property add up to over the rows that a row is linked to.
 * `computeRollup` checks the config and looks for a kept result; otherwise
 * `performRollupComputation` reads the related rows and the schema on the other side, turns each
 * row into values and aggregates them. The result is kept in memory and also written to the
 * `rollup_cache` table, without the caller waiting for it. Changed links drop the kept results of
 * the rows involved.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import { ExpiringCache } from '../../core/expiringCache';
import {
  aggregate,
  ColumnError,
  compileRollupInput,
  isAuthorProperty,
  NO_RELATED_DATABASE,
} from '../../database/engine/computed/computeValues';
import { ON_DEVICE } from '../../database/engine/dates/calendar';
import { isRollupFunction } from '../../database/engine/rollup/functions';
import { batched } from '../../shared/batched';
import { chunksOf } from '../../shared/chunks';
import type { RollupConfig, RollupFunctionId, RollupResult } from '../../shared/databaseTypes';
import { logger } from '../../shared/logger';
import { withTimeout } from '../../shared/withTimeout';
import { logged } from '../logged';
import { onLinksChanged, RelationEngine } from './RelationEngine';
import { relatedRowSource } from './relatedRowSource';

export interface ComputeRollupOptions {
  useCache?: boolean;
  includeDetails?: boolean;
  /**
   * In milliseconds; 30 seconds when left out.
   */
  timeout?: number;
}

interface StoredRollup {
  page_id: string;
  property_id: string;
  value: RollupResult['value'];
  function_type: string;
  computed_at: string;
  expires_at: string;
  computation_time_ms: number;
  total_related_pages: number;
  processed_pages: number;
}

/**
 * Three minutes, both for results in memory and for the expiry time written with a stored one.
 */
export const ROLLUP_CACHE_TTL_MS = 180_000;
const CACHE_LIMIT = 1000;
const RAW_VALUES = 100;
const ROWS_PER_REQUEST = 500;

const rollupResultCache = new ExpiringCache<RollupResult>(ROLLUP_CACHE_TTL_MS, CACHE_LIMIT);
// Keys contain the row's id, so new or lost links end its results at once. A changed value in a
// related row is no change of links: the old result then stays until it expires or is refreshed.
onLinksChanged((rowIds) => rollupResultCache.deleteWhere((key) => rowIds.some((id) => key.includes(id))));

const storeRow = batched(async (rows: StoredRollup[]): Promise<undefined[]> => {
  // One write cannot touch the same row twice; the latest result counts.
  const latest = new Map(rows.map((row) => [JSON.stringify([row.page_id, row.property_id]), row]));
  for (const chunk of chunksOf([...latest.values()], ROWS_PER_REQUEST)) {
    const { error } = await BackendClient.from('rollup_cache').upsert(chunk, { onConflict: 'page_id,property_id' });
    // A failed chunk is logged and the next one is still written.
    if (error) logger.warn('Failed to store rollup cache:', error);
  }
  // `batched` hands one answer to each caller, so there must be as many as there were rows,
  // including those replaced by a later result.
  return rows.map(() => undefined);
});

/**
 * Catches its own errors. The caller doesn't await it, and a rejection would otherwise go
 * unhandled.
 */
async function storeRollupCache(rowId: string, propertyId: string, result: RollupResult): Promise<void> {
  try {
    await storeRow({
      page_id: rowId,
      property_id: propertyId,
      value: result.value,
      function_type: result.function,
      computed_at: result.lastComputed,
      expires_at: new Date(Date.parse(result.lastComputed) + ROLLUP_CACHE_TTL_MS).toISOString(),
      computation_time_ms: result.computationTime,
      total_related_pages: result.totalRelatedPages,
      processed_pages: result.processedPages,
    });
  } catch (error) {
    logger.warn('Error storing rollup cache:', error);
  }
}

interface Rollup {
  relationId: string;
  propertyId: string;
  functionId: RollupFunctionId;
}

function readConfig({ relation_property_id, rollup_property_id, function: functionId }: RollupConfig): Rollup {
  // Runs before the check of the function's name, so an empty name counts as an invalid
  // configuration and not as an unknown function.
  if (!relation_property_id || !rollup_property_id || !functionId) throw new Error('Invalid rollup configuration');
  if (!isRollupFunction(functionId)) throw new Error(`Unknown rollup function: ${functionId}`);
  return { relationId: relation_property_id, propertyId: rollup_property_id, functionId };
}

async function performRollupComputation(
  rowId: string,
  rollupPropertyId: string,
  { relationId, propertyId, functionId }: Rollup,
  { useCache = true, includeDetails = false }: ComputeRollupOptions,
): Promise<RollupResult> {
  const startedAt = performance.now();
  // Has to come before the reading below, which would otherwise be answered from the kept lists.
  if (!useCache) RelationEngine.clearPageCache(rowId);
  const related = await RelationEngine.getAllRelatedPages(rowId, relationId);
  const relation = await RelationEngine.getRelationByProperty(rowId, relationId);
  // The relation goes with its database.
  const isOwn = relation?.from_database_id === relation?.to_database_id;
  // With no relation, `isOwn` compares undefined with undefined and is true, so the missing
  // relation must be tested first. A relation within one database needs no check that the other
  // one exists.
  if (!relation || !(isOwn || (await relatedRowSource.hasDatabase(relation.to_database_id)))) {
    throw new ColumnError(NO_RELATED_DATABASE);
  }
  const schema = await relatedRowSource.schemaOf(relation.to_database_id);
  // Prepared once for all related rows; `read` then gives the values of a single row without
  // waiting.
  const read = await compileRollupInput(related, propertyId, schema, {
    source: relatedRowSource,
    time: ON_DEVICE,
  });
  // A row can give several values or none, so `values` may differ in length from `related`. That
  // is why `aggregate` gets the number of rows separately.
  const values = related.flatMap(read);
  const { value, details, uncounted } = aggregate(functionId, values, related.length, ON_DEVICE, includeDetails);
  // A function, so that the work is done only when details are wanted. It takes the first value of
  // each of the first 100 rows, as stored and before aggregation.
  const sources = () =>
    related.slice(0, RAW_VALUES).map((row) => ({ id: row.id, title: row.title || 'Untitled', value: read(row)[0] }));
  const result: RollupResult = {
    value,
    function: functionId,
    totalRelatedPages: related.length,
    processedPages: related.length,
    computationTime: performance.now() - startedAt,
    lastComputed: new Date().toISOString(),
    hasMore: false,
    uncounted,
    hasUserIds: isAuthorProperty(propertyId, schema),
    ...(includeDetails && { details, rawValues: sources() }),
  };
  // Not awaited: callers need the value, not the cache write.
  void storeRollupCache(rowId, rollupPropertyId, result);
  return result;
}

/**
 * The value of a rollup for a row. Without the cache the related rows are read again too, and the new result replaces
 * the kept one.
 */
async function computeRollup(
  rowId: string,
  propertyId: string,
  config: RollupConfig,
  options: ComputeRollupOptions = {},
): Promise<RollupResult> {
  const { useCache = true, includeDetails = false, timeout = 30_000 } = options;
  try {
    // Inside the `try`, so a wrong config is logged like any other failure. It also fails before a
    // cache entry can be made for it.
    const rollup = readConfig(config);
    // `includeDetails` is part of the key because a result kept without details cannot serve a
    // caller who wants them.
    const key = `rollup_${rowId}_${propertyId}_${JSON.stringify(config)}_${includeDetails}`;
    const compute = () =>
      logged('Error in rollup computation:', () => performRollupComputation(rowId, propertyId, rollup, options));
    const result = useCache ? rollupResultCache.getOrLoad(key, compute) : rollupResultCache.reload(key, compute);
    // Limits how long the caller waits. Nothing tells the computation to stop, so it can still
    // finish after the timeout.
    return await withTimeout(result, timeout, 'Rollup computation timeout');
  } catch (error) {
    logger.error('Error computing rollup:', error);
    throw error;
  }
}

/** Computes rollup properties: what the related rows' values of one property add up to. */
export const RollupEngine = { computeRollup };
