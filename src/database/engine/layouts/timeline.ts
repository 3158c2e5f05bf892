import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';
import { MS_PER_DAY } from '../dates/calendar';
import { normalizeSchemaProperty } from '../values/schema';
import { extractTextFromRichText } from '../values/text';
import { compileAccessor, compileRawAccessor, getPropertyValue, propertyStub } from '../values/values';
import { compileDayReader, moveDate, moveDateEdge, moveDateToDay } from './days';

export interface DependencyEdge {
  /** The blocking row. */
  fromRowId: string;
  /** The blocked row. */
  toRowId: string;
  fromTitle: string;
  toTitle: string;
  label: string;
}

/** Who blocks whom, from the relation properties that say so. A link stored on both sides counts once. */
export function buildDependencyEdges(
  rows: readonly DatabaseRow[],
  schema: readonly SchemaProperty[],
): DependencyEdge[] {
  // A dependency may be stored without a type, and with its settings under `config`.
  const properties = schema.map((property) => normalizeSchemaProperty({ type: 'relation', ...property }));
  const dependencies = properties.filter(isDependency).map((property) => ({
    read: compileRawAccessor(property),
    isBlocking: property.property_config.dependency_role === 'blocking',
  }));
  if (dependencies.length === 0) return [];
  const titleOf = compileTitle(schema);
  const rowsById = new Map(rows.map((row) => [row.id, row]));
  const edges = new Map<string, DependencyEdge>();
  for (const row of rows) {
    for (const { read, isBlocking } of dependencies) {
      const value = read(row);
      for (const entry of Array.isArray(value) ? value : [value]) {
        const related = rowsById.get(relatedId(entry));
        if (!related || related === row) continue;
        const [from, to] = isBlocking ? [row, related] : [related, row];
        const key = JSON.stringify([from.id, to.id]);
        if (edges.has(key)) continue;
        const fromTitle = titleOf(from);
        const toTitle = titleOf(to);
        const label = `${fromTitle} blocks ${toTitle}`;
        edges.set(key, { fromRowId: from.id, toRowId: to.id, fromTitle, toTitle, label });
      }
    }
  }
  return [...edges.values()];
}

function isDependency(property: SchemaProperty): boolean {
  const config = property.property_config;
  const isRelation = property.property_type === 'relation';
  return isRelation && (config.relation_preset === 'dependency' || Boolean(config.dependency_role));
}

function relatedId(entry: unknown): string {
  const id = isRecord(entry) ? entry.id || entry.page_id || entry.block_id : entry;
  return typeof id === 'string' ? id : '';
}

function compileTitle(schema: readonly SchemaProperty[]): (row: DatabaseRow) => string {
  const property = schema.find((candidate) => candidate.property_type === 'title');
  const read = compileAccessor(property ?? propertyStub('title', 'title'));
  return (row) => {
    const sources: unknown[] = [read(row), row.properties.title, row.properties.name, row.title, asRecord(row).name];
    const hasTitleField = [row.properties.title, row.properties.name, row.title].some((value) => value !== undefined);
    return sources.map(titleText).find(Boolean) ?? (hasTitleField ? 'Untitled' : row.id);
  };
}

function titleText(value: unknown): string {
  const text = isRecord(value) ? value.title || value.name || value.plain_text || value.content : value;
  return extractTextFromRichText(text).trim();
}

/** Every row that waits for the given one, directly or not, in the order in which a breadth-first walk meets them. */
export function collectDependentRowIds(edges: readonly DependencyEdge[], rowId: string): string[] {
  const successors = groupSuccessors(edges);
  const reached = new Set([rowId]);
  // Iterating a Set also visits the entries added during the loop.
  for (const id of reached) for (const next of successors.get(id) ?? []) reached.add(next);
  reached.delete(rowId);
  return [...reached];
}

function groupSuccessors(edges: readonly DependencyEdge[]): Map<string, string[]> {
  const successors = new Map<string, string[]>();
  for (const { fromRowId, toRowId } of edges) {
    if (!fromRowId || !toRowId) continue;
    const list = successors.get(fromRowId);
    if (list) list.push(toRowId);
    else successors.set(fromRowId, [toRowId]);
  }
  return successors;
}

export interface DependencyDateUpdate {
  rowId: string;
  propertyUpdates: RowProperties;
}

/** A change of a bar: as a whole, or at one of its ends. */
export interface BarChange {
  mode: 'move' | 'resize-start' | 'resize-end';
  /** Whole days, so that the times of day stay. */
  days: number;
}

/**
 * What a row stores after its bar was changed: what was stored, some days later, and not what was drawn. An edge that is
 * pulled sets an end, which belongs in the end property, unless the start property holds the range already.
 */
export function changeBarDates(
  row: DatabaseRow,
  start: SchemaProperty,
  end: SchemaProperty,
  { mode, days }: BarChange,
): RowProperties {
  const endDay = end === start ? null : compileDayReader(end)(row);
  const later = { [start.property_id]: moveDate(row, start, days) };
  if (mode === 'move') return endDay === null ? later : { ...later, [end.property_id]: moveDate(row, end, days) };
  if (endDay === null && (end === start || asRecord(getPropertyValue(row, start)).end)) {
    return { [start.property_id]: moveDateEdge(row, start, mode === 'resize-start' ? 'start' : 'end', days) };
  }
  const from = endDay ?? compileDayReader(start)(row) ?? 0;
  if (mode === 'resize-end') return { [end.property_id]: moveDateToDay(row, end, from + days) };
  return endDay === null ? { ...later, [end.property_id]: moveDateToDay(row, end, from) } : later;
}

export interface TimelineEntry {
  row: DatabaseRow;
  startDate: Date;
  endDate: Date;
}

interface Chain {
  length: number;
  next: string | null;
}

/** The rows of the longest chain of dependent bars: a delay of any of them delays the end. */
export function computeCriticalPath(entries: readonly TimelineEntry[], edges: readonly DependencyEdge[]): Set<string> {
  const weights = new Map(
    entries.map(({ row, startDate, endDate }) => [
      row.id,
      Math.max(1, (endDate.getTime() - startDate.getTime()) / MS_PER_DAY + 1),
    ]),
  );
  const counted = edges.filter((edge) => weights.has(edge.fromRowId) && weights.has(edge.toRowId));
  const chains = computeChains(counted, weights);

  const path = new Set<string>();
  let longest: { id: string; length: number } | null = null;
  for (const id of new Set(counted.flatMap((edge) => [edge.fromRowId, edge.toRowId]))) {
    const length = chains.get(id)?.length ?? 0;
    if (!longest || length > longest.length) longest = { id, length };
  }
  for (let id = longest?.id ?? null; id !== null; id = chains.get(id)?.next ?? null) path.add(id);
  return path;
}

interface Frame {
  id: string;
  /** The successor to look at next. */
  position: number;
  best: Chain;
}

function openFrame(id: string): Frame {
  return { id, position: 0, best: { length: 0, next: null } };
}

/** The longest chain that starts at each row. An explicit stack avoids overflow on long chains. */
function computeChains(edges: readonly DependencyEdge[], weights: ReadonlyMap<string, number>): Map<string, Chain> {
  const successors = groupSuccessors(edges);
  const chains = new Map<string, Chain>();
  const open = new Set<string>();
  for (const root of successors.keys()) {
    if (chains.has(root)) continue;
    const stack = [openFrame(root)];
    open.add(root);
    for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
      const next = successors.get(frame.id)?.[frame.position];
      if (next === undefined) {
        chains.set(frame.id, { length: frame.best.length + (weights.get(frame.id) ?? 0), next: frame.best.next });
        open.delete(frame.id);
        stack.pop();
        continue;
      }
      const chain = chains.get(next);
      if (!chain && !open.has(next)) {
        open.add(next);
        stack.push(openFrame(next));
        continue;
      }
      // A row that is still on the stack forms a cycle, which is cut here.
      if (chain && chain.length > frame.best.length) frame.best = { length: chain.length, next };
      frame.position += 1;
    }
  }
  return chains;
}
