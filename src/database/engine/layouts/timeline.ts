import type { DatabaseRow, PropertyValue, RowProperties, SchemaProperty, Zone } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';
import { fromWallTime, isBareDay, toWallTime, wallMidnight } from '../dates/calendar';
import { addCalendarDays, MS_PER_DAY, parseDateKey, toLocalDateKey } from '../dates/dates';
import { normalizeSchemaProperty } from '../values/schema';
import { extractTextFromRichText } from '../values/text';
import { compileAccessor, compileRawAccessor, propertyStub } from '../values/values';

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

/** Moves everything that depends on a bar by as many days as the bar's end moved. */
export function cascadeDependencyShift({
  rows,
  dependencyEdges,
  rootRowId,
  dayOffset,
  startPropertyId,
  endPropertyId,
  getDateValue,
  addDays,
  zone,
}: {
  rows: readonly DatabaseRow[];
  dependencyEdges: readonly DependencyEdge[];
  rootRowId: string;
  dayOffset: number;
  startPropertyId: string | null | undefined;
  endPropertyId?: string | null;
  getDateValue?: (row: DatabaseRow, end: 'start' | 'end') => Date | null | undefined;
  addDays?: (date: Date, days: number) => Date;
  zone?: Zone;
}): DependencyDateUpdate[] {
  if (!dayOffset || !startPropertyId || !getDateValue || !addDays) return [];
  const rowsById = new Map(rows.map((row) => [row.id, row]));
  return collectDependentRowIds(dependencyEdges, rootRowId).flatMap((rowId) => {
    const row = rowsById.get(rowId);
    const start = row && getDateValue(row, 'start');
    if (!row || !start) return [];
    const end = getDateValue(row, 'end') ?? start;
    const propertyUpdates = buildTimelineDateUpdates({
      row,
      startPropertyId,
      endPropertyId,
      nextStartDate: addDays(start, dayOffset),
      nextEndDate: addDays(end, dayOffset),
      zone,
    });
    return [{ rowId, propertyUpdates }];
  });
}

const holdsDate = (value: unknown): boolean => Boolean(isRecord(value) ? value.start || value.end : value);

/** What a row stores after its bar was moved or resized. Where the end property is empty, the start property holds both. */
export function buildTimelineDateUpdates({
  row,
  startPropertyId,
  endPropertyId,
  nextStartDate,
  nextEndDate,
  zone,
}: {
  row: DatabaseRow | null | undefined;
  startPropertyId: string | null | undefined;
  endPropertyId?: string | null;
  nextStartDate: Date | null | undefined;
  nextEndDate?: Date | null;
  zone?: Zone;
}): RowProperties {
  if (!row?.properties || !startPropertyId || !nextStartDate) return {};
  const stored = compileRawAccessor(propertyStub(startPropertyId))(row);
  const storedEnd =
    endPropertyId && endPropertyId !== startPropertyId && compileRawAccessor(propertyStub(endPropertyId))(row);
  if (endPropertyId && holdsDate(storedEnd)) {
    const moved = { [startPropertyId]: moveDateValue(stored, nextStartDate, 'start', zone) };
    if (!nextEndDate) return moved;
    // An end property without a range stores the end date as its start.
    const key = isRecord(storedEnd) && storedEnd.end ? 'end' : 'start';
    return { ...moved, [endPropertyId]: moveDateValue(storedEnd, nextEndDate, key, zone) };
  }
  const start = shiftDateValue(stored, nextStartDate, 'start', zone);
  const hasEnd = isRecord(stored) && Boolean(stored.end);
  if (!nextEndDate || (!hasEnd && nextEndDate.getTime() === nextStartDate.getTime())) {
    return { [startPropertyId]: start };
  }
  const value = isRecord(stored) ? stored : { start: stored };
  const end = shiftDateKeepingTime(value.end || value.start, nextEndDate, zone);
  return { [startPropertyId]: { ...value, start: isRecord(start) ? start.start : start, end } };
}

/** A date value moved to another day at one of its ends; everything else in it stays. */
export function shiftDateValue(
  value: PropertyValue,
  newDay: Date,
  key: 'start' | 'end' = 'start',
  zone?: Zone,
): PropertyValue {
  if (!isRecord(value)) return shiftDateKeepingTime(value, newDay, zone);
  return { ...value, [key]: shiftDateKeepingTime(value[key] || value.start || value.end, newDay, zone) };
}

/** A date value with one of its ends on another day. The other end moves along. */
export function moveDateValue(
  value: PropertyValue,
  newDay: Date,
  key: 'start' | 'end' = 'start',
  zone: Zone = 'local',
): PropertyValue {
  const moved = shiftDateValue(value, newDay, key, zone);
  const otherKey = key === 'start' ? 'end' : 'start';
  const [from, other] = isRecord(value) ? [key, otherKey].map((end) => parseDateKey(value[end], zone)) : [];
  if (!from || !other) return moved;
  const days = (wallMidnight(newDay.getTime(), zone) - wallMidnight(from.getTime(), zone)) / MS_PER_DAY;
  return shiftDateValue(moved, addCalendarDays(other, days, zone), otherKey, zone);
}

/** A new day in the form of the old text: with its time of day, or as a bare day. */
export function shiftDateKeepingTime(oldText: unknown, newDay: Date, zone: Zone = 'local'): string {
  const old = isBareDay(oldText) ? null : parseDateKey(oldText, zone);
  if (!old) return toLocalDateKey(newDay, zone);
  const timeOfDay = toWallTime(old.getTime(), zone) - wallMidnight(old.getTime(), zone);
  return new Date(fromWallTime(wallMidnight(newDay.getTime(), zone) + timeOfDay, zone)).toISOString();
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
