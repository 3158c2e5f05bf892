import type {
  ComputedValue,
  DatabaseRow,
  FormulaValue,
  PlainValue,
  RelatedRowRef,
  RollupFunctionId,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { asRecord, nonEmptyText } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';
import { UtcDate, zoneOfResult } from '../dates/dates';
import { isEmpty, toText } from '../formula/convert';
import { compileFormula, expressionOf, findLinkedInputs } from '../formula/evaluate';
import { compileDateOperand, compileNamedOperand, compileOperand, type FormulaContext } from '../formula/operands';
import { executeRollupFunction, extractPropertyValues, isRollupFunction } from '../rollup/functions';
import { kindOf } from '../values/propertyTypes';
import { normalizeRelationConfig } from '../values/relations';
import { compileAccessor, isComputedProperty, propertyStub } from '../values/values';

/** Where related rows come from: the database on the server, the relation service in the client. */
export interface RelatedRowSource {
  schemaOf(databaseId: string): Promise<readonly SchemaProperty[]>;
  /** Whether a database can be seen: it is neither gone nor in the trash. */
  hasDatabase(databaseId: string): Promise<boolean>;
  /** The rows that each of the given rows links to, newest link first. */
  linkedRows(relation: SchemaProperty, rows: readonly DatabaseRow[]): Promise<ReadonlyMap<string, DatabaseRow[]>>;
  /** What the users are called who stand in formulas and previews. */
  userNames?(): Promise<FormulaContext['userName']>;
}

export interface ComputeContext {
  source: RelatedRowSource;
  time: TimeContext;
  /** The rollups that are waiting for this computation, outermost first. */
  trail?: readonly string[];
  /** Does `items.map(prepare())`. The server's version pauses for other requests, and gives up on too much work. */
  mapItems?: <Item, Result>(items: readonly Item[], prepare: () => (item: Item) => Result) => Promise<Result[]>;
}

const mapAtOnce: NonNullable<ComputeContext['mapItems']> = async (items, prepare) => items.map(prepare());

/** How many relations a chain of rollups may cross. */
const MAX_DEPTH = 8;

/** Copies of the rows with the wanted formulas, relations and rollups in `computed`. Works a column at a time. */
export async function withComputedValues(
  rows: readonly DatabaseRow[],
  wanted: readonly SchemaProperty[],
  schema: readonly SchemaProperty[],
  context: ComputeContext,
): Promise<readonly DatabaseRow[]> {
  const columns = wanted.filter(isComputedProperty);
  if (columns.length === 0 || rows.length === 0) return rows;
  const { mapItems = mapAtOnce } = context;
  const copies = rows.map((row) => ({ ...row, computed: { ...row.computed } }));
  const loadRelated = createRelatedLoader(copies, context);
  const done = new Set<SchemaProperty>();

  async function computeColumn(property: SchemaProperty): Promise<ComputedValue[]> {
    if (property.property_type === 'formula') {
      const [inputs = []] = await mapItems([expressionOf(property)], () => (text) => findLinkedInputs(text, schema));
      for (const input of inputs) await fillColumn(input);
    }
    return mapItems(copies, await compileColumn(property, schema, loadRelated, context));
  }

  async function fillColumn(property: SchemaProperty): Promise<void> {
    if (done.has(property)) return;
    done.add(property);
    const values = await computeColumn(property).catch((error: unknown) => {
      if (error instanceof ColumnError) return copies.map(() => ({ error: error.message }));
      throw error;
    });
    copies.forEach((row, place) => {
      const value = values[place];
      if (value) row.computed[property.property_id] = value;
    });
  }

  for (const property of columns) await fillColumn(property);
  return copies;
}

/** A fault in a property's settings, shown in each of its cells. Failed reads are not among these. */
export class ColumnError extends Error {}

/** What cells say instead of links and totals that somebody has taken the ground from. */
export const NO_RELATED_DATABASE = 'Database deleted or not shared';
const NO_RELATION = 'Relation deleted';
const NO_RELATED_PROPERTY = 'Property deleted';
/** The one that an error comes from. Formulas say in their own words what failed. */
export const findDeletion = (error: string): string | undefined =>
  [NO_RELATED_DATABASE, NO_RELATION, NO_RELATED_PROPERTY].find((text) => error.endsWith(text));

interface Related {
  schema: readonly SchemaProperty[];
  byRow: ReadonlyMap<string, DatabaseRow[]>;
}

/** A relation and the rollups over it share one read. */
function createRelatedLoader(rows: readonly DatabaseRow[], { source }: ComputeContext) {
  const loaded = new Map<SchemaProperty, Related>();
  return async (relation: SchemaProperty): Promise<Related> => {
    const targetId = nonEmptyText(relation.property_config.database_id);
    if (!targetId) return { schema: [], byRow: new Map() };
    // What lies in the trash goes on showing its own rows.
    const isOwn = rows.some(({ database_id }) => database_id === targetId);
    if (!isOwn && !loaded.has(relation) && !(await source.hasDatabase(targetId))) {
      throw new ColumnError(NO_RELATED_DATABASE);
    }
    const related = loaded.get(relation) ?? {
      schema: await source.schemaOf(targetId),
      byRow: await source.linkedRows(relation, rows),
    };
    loaded.set(relation, related);
    return related;
  };
}

async function compileColumn(
  property: SchemaProperty,
  schema: readonly SchemaProperty[],
  loadRelated: (relation: SchemaProperty) => Promise<Related>,
  context: ComputeContext,
): Promise<() => (row: DatabaseRow) => ComputedValue> {
  if (property.property_type === 'formula') {
    const named = await withUserNames(context);
    return () => compileFormulaValue(expressionOf(property), schema, named);
  }
  if (property.property_type === 'relation') {
    const [related, named] = [await loadRelated(property), await withUserNames(context)];
    return () => {
      const toRef = compileRelatedRef(property.property_config, related.schema, named);
      return (row) => ({ value: (related.byRow.get(row.id) ?? []).map(toRef) });
    };
  }

  const { relation_property_id, rollup_property_id, function: functionId } = property.property_config;
  const relation = schema.find(({ property_id }) => property_id === relation_property_id);
  const targetId = nonEmptyText(rollup_property_id);
  if (relation_property_id && !relation) throw new ColumnError(NO_RELATION);
  if (relation?.property_type !== 'relation' || !targetId || !isRollupFunction(functionId)) {
    throw new ColumnError('Invalid rollup configuration');
  }
  const { trail = [] } = context;
  const step = `${relation.property_config.database_id} ${property.property_id}`;
  if (trail.includes(step)) throw new ColumnError(`Circular reference: "${property.property_name}" depends on itself`);
  if (trail.length >= MAX_DEPTH) throw new ColumnError('This rollup depends on too many other rollups');

  const related = await loadRelated(relation);
  const distinct = new Map<string, DatabaseRow>();
  for (const linkedRows of related.byRow.values()) for (const row of linkedRows) distinct.set(row.id, row);
  const read = await compileRollupInput([...distinct.values()], targetId, related.schema, {
    ...context,
    trail: [...trail, step],
  });
  const hasUserIds = isAuthorProperty(targetId, related.schema);
  return () => (row) => {
    const linkedRows = related.byRow.get(row.id) ?? [];
    return orError(() => {
      const { value, uncounted } = aggregate(functionId, linkedRows.flatMap(read), linkedRows.length, context.time);
      return {
        value,
        relatedCount: linkedRows.length,
        ...(uncounted && { uncounted }),
        ...(hasUserIds && { hasUserIds }),
      };
    });
  };
}

const withUserNames = async ({ time, source }: ComputeContext): Promise<FormulaContext> => ({
  ...time,
  userName: await source.userNames?.(),
});

function orError(compute: () => ComputedValue): ComputedValue {
  try {
    return compute();
  } catch (error) {
    return { error: errorText(error, 'Unknown error') };
  }
}

/** A formula's result for each row, or its error. Its relations and rollups must be in the row's `computed`. */
export function compileFormulaValue(
  expression: string,
  schema: readonly SchemaProperty[],
  context: FormulaContext,
): (row: DatabaseRow) => ComputedValue {
  let formula: ((row: DatabaseRow) => FormulaValue) | undefined;
  return (row) =>
    orError(() => {
      formula ??= compileFormula(expression, schema, context);
      return { value: toPlainValue(formula(row)) };
    });
}

/** Dates become `{ start }` records, which survive JSON and are read like any stored date. */
export function toPlainValue(value: FormulaValue): PlainValue {
  if (value instanceof UtcDate) return { start: value.toISOString(), timezone: 'UTC' };
  if (value instanceof Date) return { start: value.toISOString() };
  return Array.isArray(value) ? value.map(toPlainValue) : value;
}

/** Names a related row by its title, with the preview that the relation's settings ask for. */
export function compileRelatedRef(
  relationConfig: unknown,
  schema: readonly SchemaProperty[],
  context: FormulaContext,
): (row: DatabaseRow) => RelatedRowRef {
  const { display_mode, visible_related_properties } = normalizeRelationConfig(relationConfig);
  const readTitle = compileAccessor(
    schema.find(({ property_type }) => property_type === 'title') ?? propertyStub('title', 'title'),
  );
  const previews = (display_mode === 'page_title_and_preview' ? visible_related_properties : [])
    .map((id) => schema.find(({ property_id }) => property_id === id) ?? propertyStub(id))
    .map((property) => compileNamedOperand(property, context));
  return (row) => {
    const preview = previews.map((read) => toText(read(row), context)).filter(Boolean);
    const name = String(readTitle(row)) || 'Untitled';
    return { id: row.id, name, ...(preview.length > 0 && { preview: preview.join(' · ') }) };
  };
}

/** Whether a property's values are ids of users, which rollups keep: two people may have the same name. */
export const isAuthorProperty = (propertyId: string, schema: readonly SchemaProperty[]): boolean =>
  schema.some(({ property_id, property_type }) => property_id === propertyId && kindOf(property_type) === 'author');

/** Reads the rolled-up property of related rows as their cells show it: option names, plain text, computed results. */
export async function compileRollupInput(
  rows: readonly DatabaseRow[],
  propertyId: string,
  schema: readonly SchemaProperty[],
  context: ComputeContext,
): Promise<(row: DatabaseRow) => unknown[]> {
  const target = schema.find(({ property_id }) => property_id === propertyId);
  // A deleted property's values stay in the rows.
  if (!target && schema.length > 0) throw new ColumnError(NO_RELATED_PROPERTY);
  if (!target) return (row) => extractPropertyValues([row], propertyId);
  const computed = new Map((await withComputedValues(rows, [target], schema, context)).map((row) => [row.id, row]));
  if (kindOf(target.property_type) === 'date') return compileRangeReader(target, context.time);
  const read = compileOperand(target, context.time);
  return (row) => {
    const value = read(computed.get(row.id) ?? row);
    return [isEmpty(value) ? null : toPlainValue(value)];
  };
}

/** Formulas count with the day on which a range starts, and rollups with both its ends. */
function compileRangeReader(property: SchemaProperty, time: TimeContext): (row: DatabaseRow) => unknown[] {
  const typed = compileAccessor(property);
  const toDate = compileDateOperand(property, time);
  return (row) => {
    const value = typed(row);
    const [start, end] = [toDate(value), isRecord(value) && value.end ? toDate(value.end) : null];
    return [start && { ...asRecord(toPlainValue(start)), ...(end && { end: end.toISOString() }) }];
  };
}

/** Functions that look at each tag or link of a row rather than at the row's whole list. */
const PER_ITEM = new Set<RollupFunctionId>(['show_original', 'show_unique', 'count_unique_values']);
const DATE_RESULTS = new Set<RollupFunctionId>(['earliest_date', 'latest_date', 'min', 'max']);

export function aggregate(
  functionId: RollupFunctionId,
  values: readonly unknown[],
  totalPages: number,
  time: TimeContext,
  includeDetails = false,
) {
  const inputs = PER_ITEM.has(functionId) ? values.flat() : values;
  // All of them are values of one property.
  const first = values.find(isRecord);
  const zone = zoneOfResult(first, time);
  const { value, ...more } = executeRollupFunction(functionId, inputs, { totalPages, zone, includeDetails });
  const isDate = DATE_RESULTS.has(functionId) && typeof value === 'string';
  return { value: isDate ? { start: value, ...(first?.timezone === 'UTC' && { timezone: 'UTC' }) } : value, ...more };
}
