/*
 * Computes the value of a formula for a row and keeps it in the `formula_cache` table for a few
 * minutes. A call first tries to join a running computation of the same cell, then a stored
 * result, and only then loads the row and schema, fills in linked inputs, evaluates and stores.
 * Cache reads, cache writes and row reads are batched: a caller passes one item, and the batch
 * function must return one answer for each item in the same order. The `running` map also decides
 * which computation may store its result.
 */
import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import { withComputedValues } from '../../database/engine/computed/computeValues';
import { ON_DEVICE } from '../../database/engine/dates/calendar';
import { compileFormula, findLinkedInputs } from '../../database/engine/formula/evaluate';
import { batched } from '../../shared/batched';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import type { DatabaseRow, FormulaValue, SchemaProperty } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { getDatabaseSchema } from '../databases/databaseSchemas';
import { UserInfoService } from '../users/UserInfoService';
import { relatedRowSource } from './relatedRowSource';

export interface CachedFormula {
  /**
   * The result lies one level down, so it is read as `value.value`.
   */
  value: { value: FormulaValue };
  computed_at: string;
  expires_at: string | null;
}

interface FormulaCell {
  page_id: string;
  property_id: string;
}

type StoredFormula = FormulaCell & CachedFormula;

/**
 * Five minutes: 300 seconds of 1,000 milliseconds.
 */
const FORMULA_CACHE_TTL_MS = 300_000;
const ROWS_PER_REQUEST = 500;

/**
 * The pair is written as JSON because simply joined ids could collide: "a" with "b,c" and "a,b"
 * with "c" would both read "a,b,c".
 */
const cellKey = ({ page_id, property_id }: FormulaCell) => JSON.stringify([page_id, property_id]);
const distinct = (texts: readonly string[]) => [...new Set(texts)];

const readCached = batched(async (cells: FormulaCell[]): Promise<(CachedFormula | null)[]> => {
  // The query asks for all these properties on all these rows, so it can find cells that nobody
  // wanted. Asking for r1/p1 and r2/p2 also matches r1/p2; the lookup by key at the end leaves
  // that out.
  const propertyIds = distinct(cells.map((cell) => cell.property_id));
  const found = new Map<string, StoredFormula>();
  for (const pageIds of chunksOf(distinct(cells.map((cell) => cell.page_id)), IDS_PER_REQUEST)) {
    const { data, error } = await BackendClient.from<StoredFormula>('formula_cache')
      .select('page_id,property_id,value,computed_at,expires_at')
      .in('page_id', pageIds)
      .in('property_id', propertyIds);
    if (error) throw error;
    for (const row of data ?? []) found.set(cellKey(row), row);
  }
  return cells.map((cell) => found.get(cellKey(cell)) ?? null);
});

const writeCached = batched(async (rows: StoredFormula[]): Promise<undefined[]> => {
  // One write cannot touch the same row twice; the latest result counts.
  const latest = [...new Map(rows.map((row) => [cellKey(row), row])).values()];
  // 1,200 rows go out as 500, 500 and 200. An error stops the remaining chunks and rejects the
  // batch, though earlier chunks may already be stored.
  for (const chunk of chunksOf(latest, ROWS_PER_REQUEST)) {
    const { error } = await BackendClient.from('formula_cache').upsert(chunk, { onConflict: 'page_id,property_id' });
    if (error) throw error;
  }
  // The results carry nothing, but the batch still owes one answer for each row.
  return rows.map(() => undefined);
});

const readRow = batched(async (rowIds: string[]): Promise<(DatabaseRow | null)[]> => {
  const found = new Map<string, DatabaseRow>();
  for (const ids of chunksOf(distinct(rowIds), IDS_PER_REQUEST)) {
    const { data, error } = await BackendClient.from<DatabaseRow>('blocks')
      .select('id,type,database_id,properties,created_by,last_edited_by,created_at,updated_at')
      .eq('type', 'database_row')
      .in('id', ids);
    if (error) throw error;
    for (const row of data ?? []) found.set(row.id, row);
  }
  // Goes back over the ids as they were asked for, doubles included. An id that is unknown or
  // belongs to another type of block gives null.
  return rowIds.map((id) => found.get(id) ?? null);
});

/** The last result of a formula for a row; null when there is none. */
async function getCachedFormula(rowId: string, propertyId: string): Promise<CachedFormula | null> {
  try {
    return await readCached({ page_id: rowId, property_id: propertyId });
  } catch (error) {
    logger.error('Error getting cached formula:', error);
    // A failed read looks like an empty cache, so the formula is computed anyway.
    return null;
  }
}

/**
 * A result without an expiry counts as expired and is computed again.
 */
const isCacheExpired = ({ expires_at }: Pick<CachedFormula, 'expires_at'>): boolean =>
  !expires_at || Date.now() > Date.parse(expires_at);

async function cacheFormulaResult(rowId: string, propertyId: string, result: FormulaValue): Promise<void> {
  // Read once, so that the two stored times lie exactly one lifetime apart.
  const now = Date.now();
  try {
    await writeCached({
      page_id: rowId,
      property_id: propertyId,
      value: { value: result },
      computed_at: new Date(now).toISOString(),
      expires_at: new Date(now + FORMULA_CACHE_TTL_MS).toISOString(),
    });
  } catch (error) {
    // Not thrown again: the value is already computed, and its caller should get it even if it
    // could not be stored.
    logger.error('Error caching formula result:', error);
  }
}

async function getFormulaContext(
  rowId: string,
  held?: DatabaseRow,
): Promise<{ row: DatabaseRow; schema: SchemaProperty[] }> {
  try {
    // The schema is found through `database_id`, so a held row without one is passed over and the
    // stored row is read instead.
    const row = held?.database_id ? held : await readRow(rowId);
    if (!row) throw new Error('The row was not found');
    return { row, schema: await getDatabaseSchema(row.database_id) };
  } catch (error) {
    logger.error('Error getting formula context:', error);
    throw error;
  }
}

/** Compiled formulas, cached per schema. */
const compiled = new WeakMap<SchemaProperty[], Map<string, (row: DatabaseRow) => FormulaValue>>();

function evaluateForRow(expression: string, row: DatabaseRow, schema: SchemaProperty[]): FormulaValue {
  try {
    // The key is the schema array itself, not its content. A new array compiles its formulas
    // afresh and the old entry can be freed, but a schema changed in place would keep its old
    // formulas.
    const known = compiled.get(schema) ?? new Map<string, (row: DatabaseRow) => FormulaValue>();
    compiled.set(schema, known);
    const formula =
      known.get(expression) ?? compileFormula(expression, schema, { ...ON_DEVICE, userName: UserInfoService.nameOf });
    known.set(expression, formula);
    return formula(row);
  } catch (error) {
    throw new Error(`Expression evaluation failed: ${errorText(error, 'Unknown error')}`, { cause: error });
  }
}

interface Computation {
  expression: string;
  result: Promise<FormulaValue>;
}

/** The latest in-flight computation of each cell. */
const running = new Map<string, Computation>();
// Emptying the map also keeps computations that are still under way from storing their results, as
// they no longer find themselves in it. Their callers still get the value.
registerAccountCache(() => running.clear());

/**
 * The value of a formula for a row. A result that was stored in the last minutes is taken as it is; without the cache
 * the value is computed from the row as it is now, and replaces the stored one. A screen passes the `row` that it
 * holds, whose latest edits may not be stored yet.
 */
function computeFormula(
  rowId: string,
  propertyId: string,
  expression: string,
  { useCache = true, row: heldRow }: { useCache?: boolean; row?: DatabaseRow } = {},
): Promise<FormulaValue> {
  const cell = cellKey({ page_id: rowId, property_id: propertyId });
  const shared = running.get(cell);
  // A call without the cache never joins another one, and neither does a changed expression. Both
  // start their own computation and take over the cell.
  if (shared && useCache && shared.expression === expression) return shared.result;

  const compute = async (): Promise<FormulaValue> => {
    // `useCache: false` skips the stored result but not the storing at the end.
    const cached = useCache ? await getCachedFormula(rowId, propertyId) : null;
    if (cached && !isCacheExpired(cached)) return cached.value.value;
    const { row, schema } = await getFormulaContext(rowId, heldRow);
    const inputs = findLinkedInputs(expression, schema);
    const [withInputs = row] = await withComputedValues([row], inputs, schema, {
      source: relatedRowSource,
      time: ON_DEVICE,
    });
    // The people are loaded beforehand because the evaluation is synchronous and cannot wait for
    // the names it asks of `UserInfoService.nameOf`.
    await UserInfoService.getBatchUserInfo(
      [row.created_by, row.last_edited_by].flatMap((id) => nonEmptyText(id) ?? []),
    );
    const result = evaluateForRow(expression, withInputs, schema);
    // A superseded computation must not overwrite the newer result.
    if (running.get(cell) === own) await cacheFormulaResult(rowId, propertyId, result);
    return result;
  };
  // `compute` starts before `own` exists. That works because it reads `own` only after an `await`,
  // when the lines below have run; reading it earlier would throw.
  const result = compute()
    .catch((error: unknown) => {
      logger.error('Error computing formula:', error);
      throw new Error(`Formula error: ${errorText(error, 'Unknown error')}`, { cause: error });
    })
    .finally(() => {
      // If B replaces A on the same cell, A finds B here and leaves the entry alone. Deleting
      // without the check would drop B, which could then no longer store its newer result.
      if (running.get(cell) === own) running.delete(cell);
    });
  const own: Computation = { expression, result };
  running.set(cell, own);
  return result;
}

/** Computes formula properties and caches their results. */
export const FormulaEngine = {
  computeFormula,
};
