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

/** More markers than this are counted by the cells of a grid. */
const CLUSTER_FROM = 200;
/** In percent of the canvas. */
const GRID = { cell: 7, minDistance: 6.5 };
/** In pixels: a marker that stands nearer to another one covers that one's middle. */
const MIN_DISTANCE = { x: 20, y: 28 };

/** Joins the markers that would hide each other on a canvas of this size. */
export function clusterMarkers(markers: readonly Marker[], canvas: { width: number; height: number }): Cluster[] {
  const isCrowded = markers.length > CLUSTER_FROM;
  const inPercent = (pixels: number, length: number) =>
    Math.max(isCrowded ? GRID.minDistance : 0, (100 * pixels) / length);
  const distance = { left: inPercent(MIN_DISTANCE.x, canvas.width), top: inPercent(MIN_DISTANCE.y, canvas.height) };
  return mergeOverlapping(isCrowded ? groupByCell(markers) : markers.map((marker) => [marker]), distance);
}

function groupByCell(markers: readonly Marker[]): Cluster[] {
  const clusters = new Map<number, Cluster>();
  for (const marker of markers) {
    const key = Math.floor(marker.left / GRID.cell) * 100 + Math.floor(marker.top / GRID.cell);
    const cluster = clusters.get(key);
    if (cluster) cluster.push(marker);
    else clusters.set(key, [marker]);
  }
  return [...clusters.values()];
}

function mergeOverlapping(clusters: readonly Cluster[], distance: { left: number; top: number }): Cluster[] {
  const placed: Array<{ cluster: Cluster; left: number; top: number }> = [];
  const place = (cluster: Cluster): void => {
    const { left, top } = meanOf(cluster);
    const other = placed.find(
      (near) => Math.abs(near.left - left) < distance.left && Math.abs(near.top - top) < distance.top,
    );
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
