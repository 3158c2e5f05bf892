import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { compileAccessor, normalizePlaceValue } from '../../engine/values/values';

export interface Marker {
  id: string;
  row: DatabaseRow;
  label: string;
  detail: string;
  /** In percent of the canvas. */
  left: number;
  top: number;
}

/** The outermost markers stand this many percent inside the edges. */
const INSET = 8;

/** Spreads values evenly between the insets; equal ones all stand in the middle. */
function scaleOver(values: readonly number[]): (value: number) => number {
  const low = values.reduce((least, value) => Math.min(least, value), Number.POSITIVE_INFINITY);
  const high = values.reduce((most, value) => Math.max(most, value), Number.NEGATIVE_INFINITY);
  return (value) => (high === low ? 50 : INSET + ((value - low) / (high - low)) * (100 - 2 * INSET));
}

/** The rows whose place has coordinates, placed within the box around all of them, north at the top. */
export function buildMarkers(rows: readonly DatabaseRow[], property: SchemaProperty | undefined): Marker[] {
  if (!property) return [];
  const read = compileAccessor(property);
  const places = rows.flatMap((row) => {
    const { name, address, latitude, longitude } = normalizePlaceValue(read(row));
    return latitude === null || longitude === null ? [] : { row, name, address, latitude, longitude };
  });
  const x = scaleOver(places.map(({ longitude }) => longitude));
  const y = scaleOver(places.map(({ latitude }) => latitude));
  return places.map(({ row, name, address, latitude, longitude }) => {
    const detail = address || `${latitude}, ${longitude}`;
    return { id: row.id, row, label: name || detail, detail, left: x(longitude), top: 100 - y(latitude) };
  });
}

export type Cluster = [Marker, ...Marker[]];

/** Up to this many markers are drawn one by one, unless they stand on the very same spot. */
const CLUSTER_FROM = 200;
/** In percent of the canvas. */
const CELL = { few: 0.01, many: 7 };
const MIN_DISTANCE = 6.5;

/** Joins the markers that would hide each other. */
export function clusterMarkers(markers: readonly Marker[]): Cluster[] {
  const cell = markers.length > CLUSTER_FROM ? CELL.many : CELL.few;
  const clusters = new Map<number, Cluster>();
  for (const marker of markers) {
    const key = Math.floor(marker.left / cell) * 100_000 + Math.floor(marker.top / cell);
    const cluster = clusters.get(key);
    if (cluster) cluster.push(marker);
    else clusters.set(key, [marker]);
  }
  return markers.length > CLUSTER_FROM ? mergeOverlapping(clusters.values()) : [...clusters.values()];
}

/** Markers on both sides of a cell's edge make two counts on nearly the same spot. */
function mergeOverlapping(clusters: Iterable<Cluster>): Cluster[] {
  const placed: Array<{ cluster: Cluster; left: number; top: number }> = [];
  const place = (cluster: Cluster): void => {
    const { left, top } = meanOf(cluster);
    const other = placed.find((near) => Math.max(Math.abs(near.left - left), Math.abs(near.top - top)) < MIN_DISTANCE);
    if (!other) {
      placed.push({ cluster, left, top });
      return;
    }
    placed.splice(placed.indexOf(other), 1);
    place([...other.cluster, ...cluster]);
  };
  for (const cluster of clusters) place(cluster);
  return placed.map(({ cluster }) => cluster);
}

const meanOf = (cluster: Cluster) => ({
  left: cluster.reduce((sum, { left }) => sum + left, 0) / cluster.length,
  top: cluster.reduce((sum, { top }) => sum + top, 0) / cluster.length,
});

export function centerOf(cluster: Cluster) {
  const { left, top } = meanOf(cluster);
  return { left: `${left}%`, top: `${top}%` };
}
