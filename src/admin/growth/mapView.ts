export const MAP_SIZE = { width: 800, height: 600 };
const MAX_ZOOM = 8;

/** The point of the drawing that lies in the middle of the panel, and how far it is enlarged. */
export interface MapView {
  x: number;
  y: number;
  zoom: number;
}

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));

/** Moves the map by a distance in the panel's units. The world never leaves the panel. */
export const panView = ({ x, y, zoom }: MapView, dx: number, dy: number): MapView => ({
  x: clamp(x - dx / zoom, -100, MAP_SIZE.width + 100),
  y: clamp(y - dy / zoom, 50, MAP_SIZE.height - 50),
  zoom,
});

/** Zooms so that the place at this distance from the panel's middle stays where it is. */
export function zoomView(view: MapView, factor: number, dx = 0, dy = 0): MapView {
  const zoom = clamp(view.zoom * factor, 1, MAX_ZOOM);
  const shift = 1 - zoom / view.zoom;
  return panView({ ...view, zoom }, dx * shift, dy * shift);
}
