/*
 * Draws signups and visits as dots on a world outline that can be dragged, wheeled and steered by
 * keys. One projection serves both the country shapes and the dots, so they line up. usePanAndZoom
 * holds the view and turns input into calls of panView and zoomView, which keep it in bounds;
 * GrowthMap puts that view into the transform of a single SVG group. The outline comes through the
 * query cache, and the dots are drawn without it while it is loading or if it fails.
 */
import { useQuery } from '@tanstack/react-query';
import { geoEqualEarth, geoPath } from 'd3-geo';
import { type KeyboardEvent, type PointerEvent, useCallback, useMemo, useRef, useState } from 'react';
import { feature } from 'topojson-client';
import type { GeometryCollection, Topology } from 'topojson-specification';
import outlinesAddress from 'world-atlas/countries-110m.json?url';
import { cx } from '../../kit/cx';
import type { GrowthMapPoint } from '../../shared/adminReports';
import { logger } from '../../shared/logger';
import shared from '../admin.module.css';
import styles from './growth.module.css';
import { MAP_SIZE, type MapView, panView, zoomView } from './mapView';

const { width, height } = MAP_SIZE;
const projection = geoEqualEarth()
  .scale(200)
  .translate([width / 2, height / 2]);
/**
 * The projection's type allows null for a point it cannot place; [0, 0], the drawing's top left
 * corner, spares the callers a null check.
 */
const project = (coordinates: [number, number]) => projection(coordinates) ?? [0, 0];
/**
 * Halfway across, at the height of 20° north, since coordinates are given longitude first. It
 * calls project, so it must stand below the projection.
 */
const START: MapView = { x: width / 2, y: project([0, 20])[1], zoom: 1 };

/**
 * Looked up by the event's `key`. An arrow moves the view, so the drawing goes the other way:
 * ArrowLeft shifts the drawing 60 units to the right, which at zoom 2 lowers the centre's x by 30.
 */
const KEYS: Record<string, (view: MapView) => MapView> = {
  '+': (view) => zoomView(view, 1.5),
  '-': (view) => zoomView(view, 1 / 1.5),
  ArrowLeft: (view) => panView(view, 60, 0),
  ArrowRight: (view) => panView(view, -60, 0),
  ArrowUp: (view) => panView(view, 0, 60),
  ArrowDown: (view) => panView(view, 0, -60),
};

async function loadCountryPaths(): Promise<string[]> {
  try {
    const world: Topology<Record<string, GeometryCollection>> = await (await fetch(outlinesAddress)).json();
    // Takes the first object by position, so the result depends on the order of the objects in the
    // outline file.
    const [countries] = Object.values(world.objects);
    const draw = geoPath(projection).digits(1);
    // draw returns null for a shape with nothing to draw, and flatMap then leaves it out.
    return countries ? feature(world, countries).features.flatMap((country) => draw(country) ?? []) : [];
  } catch (error) {
    logger.warn('The world outline could not be loaded:', error);
    // Thrown again so that the query records a failure. An empty list would count as a good
    // outline and, with the endless staleTime, would not go stale.
    throw error;
  }
}

/** Pixels of the screen for one unit of the panel. */
const scaleOf = (svg: SVGSVGElement) => svg.getScreenCTM()?.a || 1;

function usePanAndZoom() {
  const [view, setView] = useState(START);
  // Where the pointer was last seen during a drag, in client pixels; null when nothing is held. It
  // is a ref because a change to it alone needs no render.
  const grabbed = useRef<{ x: number; y: number } | null>(null);

  // React's own wheel listener is passive, and so could not keep the page from scrolling.
  const ref = useCallback((svg: SVGSVGElement) => {
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      const box = svg.getBoundingClientRect();
      // Distance from the middle in the panel's units: if the 800 units are shown 400 pixels wide,
      // the scale is 0.5 and 100 pixels become 200 units.
      const dx = (event.clientX - box.left - box.width / 2) / scaleOf(svg);
      const dy = (event.clientY - box.top - box.height / 2) / scaleOf(svg);
      // A deltaY of -300 doubles the zoom and 300 halves it, so opposite turns cancel out unless a
      // zoom limit was met between them.
      setView((now) => zoomView(now, 2 ** (-event.deltaY / 300), dx, dy));
    };
    svg.addEventListener('wheel', onWheel, { passive: false });
    // React calls the function returned by a ref callback when the element goes away. The empty
    // dependency list keeps the callback the same, so the listener is not taken off and put back
    // at each render.
    return () => svg.removeEventListener('wheel', onWheel);
  }, []);

  const handlers = {
    ref,
    onPointerDown(event: PointerEvent) {
      grabbed.current = { x: event.clientX, y: event.clientY };
      // Capture keeps the moves coming when the pointer leaves the map. Its loss, on release or
      // cancel, is what ends the drag.
      event.currentTarget.setPointerCapture(event.pointerId);
    },
    onPointerMove({ clientX, clientY, currentTarget }: PointerEvent<SVGSVGElement>) {
      const from = grabbed.current;
      if (!from) return;
      grabbed.current = { x: clientX, y: clientY };
      const scale = scaleOf(currentTarget);
      // Working from the latest view lets several moves between two renders add up.
      setView((now) => panView(now, (clientX - from.x) / scale, (clientY - from.y) / scale));
    },
    onLostPointerCapture() {
      grabbed.current = null;
    },
    onKeyDown(event: KeyboardEvent) {
      // With Ctrl or Cmd held the key is left to the browser, which uses plus and minus for its
      // own zoom.
      const move = event.ctrlKey || event.metaKey ? undefined : KEYS[event.key];
      if (!move) return;
      event.preventDefault();
      setView(move);
    },
  };
  return { view, handlers };
}

/**
 * The group's transform reads from right to left: the view's point goes to the origin, is enlarged
 * there and is then moved to the panel's middle at (400, 300).
 */
export function GrowthMap({ points = [] }: { points?: readonly GrowthMapPoint[] }) {
  const { view, handlers } = usePanAndZoom();
  const { data: countries } = useQuery({
    queryKey: ['world-outline'],
    queryFn: loadCountryPaths,
    staleTime: Number.POSITIVE_INFINITY,
  });

  // Panning moves the group and leaves what is in it alone.
  const drawing = useMemo(
    () => (
      <>
        {countries?.map((path) => (
          <path key={path} d={path} className={styles.country} />
        ))}
        {points.map(({ coordinates, type, name }) => {
          const [x, y] = project(coordinates);
          const isSignup = type === 'signup';
          const look = isSignup ? cx(styles.signup, shared.pulsing) : styles.visit;
          return (
            <circle key={`${type} ${coordinates} ${name}`} cx={x} cy={y} r={isSignup ? 4 : 2} className={look}>
              <title>{name}</title>
            </circle>
          );
        })}
      </>
    ),
    [countries, points],
  );

  return (
    <div className={styles.map}>
      <ul className={styles.legend}>
        <li data-kind="signup">Signups</li>
        <li>Traffic</li>
      </ul>
      <svg
        viewBox={`0 0 ${width} ${height}`}
        role="img"
        aria-label="World map of signups and traffic. The arrow keys move it; plus and minus zoom."
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it is moved and zoomed by keys
        tabIndex={0}
        {...handlers}
      >
        <g transform={`translate(${width / 2} ${height / 2}) scale(${view.zoom}) translate(${-view.x} ${-view.y})`}>
          {drawing}
        </g>
      </svg>
    </div>
  );
}
