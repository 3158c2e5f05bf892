/*
 * Draws series as smooth areas in an SVG as wide as its figure. Nothing is drawn until the width
 * has been measured; then two scales, built from the width, the height and the values, place the
 * curves, grid, labels and dots, and the horizontal one also places the tooltip. The other state
 * is the picked index, which the pointer or the arrow keys set, and leaving or losing focus
 * clears. The SVG is hidden from screen readers, which get the tooltip's live region instead.
 */
import { scaleLinear } from 'd3-scale';
import { area, curveMonotoneX, line } from 'd3-shape';
import { type KeyboardEvent, type PointerEvent, useCallback, useId, useState } from 'react';
import { cx } from '../kit/cx';
import styles from './AreaChart.module.css';

/**
 * The number of `titles` decides the number of points. Names of series and axis labels serve as
 * React keys, so each must be unique within its list.
 */
interface AreaChartProps {
  label: string;
  height: number;
  /** One for each point: its title in the tooltip. */
  titles: readonly string[];
  /** One for each point; without them the horizontal axis is hidden. */
  axisLabels?: readonly string[];
  /** Laid over each other, not stacked. */
  series: readonly { name: string; color: string; values: readonly number[] }[];
  /** A measurement is shown between its own bounds; counts start at zero and have whole ticks. */
  kind: 'counts' | 'measurements';
  /**
   * Follows the number directly, so a space between them has to be part of it.
   */
  unit?: string;
}

const MARGIN = { top: 12, right: 20, bottom: 24, left: 52 };
const AXIS_LABEL_WIDTH = 72;
const LOOKS = { counts: { strokeWidth: 2, opacity: 0.1 }, measurements: { strokeWidth: 3, opacity: 0.3 } };

/**
 * The width is 0 until the observer first reports, which the chart takes as a sign to draw nothing
 * yet.
 */
function useWidth() {
  const [width, setWidth] = useState(0);
  // React runs the returned cleanup when the element goes. The callback must stay the same between
  // renders, or each one would disconnect the observer and start another.
  const ref = useCallback((element: HTMLElement) => {
    const sizes = new ResizeObserver(() => setWidth(element.clientWidth));
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return [ref, width] as const;
}

/** Smooth series over evenly spaced points. The pointer or the arrow keys pick the point whose values are shown. */
export function AreaChart({ label, height, titles, axisLabels, series, kind, unit = '' }: AreaChartProps) {
  const id = useId();
  const [ref, width] = useWidth();
  const [picked, setPicked] = useState<number | null>(null);
  const last = titles.length - 1;
  // Takes fractions and indexes out of range, so a pointer over a margin picks the first or last
  // point.
  const pick = (index: number) => setPicked(Math.max(0, Math.min(last, Math.round(index))));

  const all = series.flatMap(({ values }) => values);
  // The 1 gives counts that are all zero, or missing, a scale from 0 to 1 instead of one without
  // height.
  const bounds = kind === 'counts' ? [0, Math.max(1, ...all)] : [Math.min(...all), Math.max(...all)];
  const bottom = height - (axisLabels ? MARGIN.bottom : MARGIN.top);
  // With a single point the domain is [0, 0], for which d3 returns the middle of the range.
  const x = scaleLinear([0, last], [MARGIN.left, width - MARGIN.right]);
  // The range is upside down because y grows downwards in SVG. `nice` widens the bounds to round
  // values: 0 to 97 becomes 0 to 100.
  const y = scaleLinear(bounds, [bottom, MARGIN.top]).nice(5);
  // Counts up to 1 would get ticks at every 0.2, of which only 0 and 1 stay.
  const ticks = y.ticks(5).filter((tick) => kind === 'measurements' || Number.isInteger(tick));
  const xOf = (_: number, index: number) => x(index);
  const drawLine = line<number>(xOf, y).curve(curveMonotoneX);
  // Filled down to the bottom of the plot and not to zero, which the bounds of measurements may
  // not include.
  const drawArea = area<number>(xOf, bottom, y).curve(curveMonotoneX);
  // At a width of 592, 540 / 72 leaves room for 7 labels, so 30 points get a step of 5. The steps
  // are counted back from the last point, which therefore keeps its label.
  const labelStep = Math.ceil(titles.length / Math.max(1, Math.floor((width - MARGIN.left) / AXIS_LABEL_WIDTH)));
  const { strokeWidth, opacity } = LOOKS[kind];
  // A single point has no curve, so its dot always shows.
  const marked = last === 0 ? 0 : picked;

  // The scale counts from the figure's left edge, but `clientX` from the window's.
  const onPointer = (event: PointerEvent) =>
    pick(x.invert(event.clientX - event.currentTarget.getBoundingClientRect().left));
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step) return;
    // Keeps the arrow keys from scrolling the page; other keys have returned above and keep their
    // effect.
    event.preventDefault();
    // The first press of either arrow picks the last point; from 3, the left one then goes to 2.
    pick(picked === null ? last : picked + step);
  };

  return (
    <figure
      ref={ref}
      className={styles.chart}
      style={{ height }}
      aria-label={label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys read out its points
      tabIndex={0}
      onPointerDown={onPointer}
      onPointerMove={onPointer}
      onPointerLeave={() => setPicked(null)}
      onBlur={() => setPicked(null)}
      onKeyDown={onKeyDown}
    >
      {width > 0 && (
        <svg width={width} height={height} aria-hidden="true">
          {ticks.map((tick) => (
            <g key={tick} transform={`translate(0 ${y(tick)})`}>
              <line className={styles.grid} x1={MARGIN.left} x2={width - MARGIN.right} />
              <text x={MARGIN.left - 8} dy="0.32em" textAnchor="end">
                {tick.toLocaleString() + unit}
              </text>
            </g>
          ))}
          {axisLabels?.map(
            (text, index) =>
              (last - index) % labelStep === 0 && (
                <text key={text} x={x(index)} y={height - 4} textAnchor="middle">
                  {text}
                </text>
              ),
          )}
          {series.map(({ name, color, values }, index) => (
            <g key={name} className={cx(kind === 'measurements' && styles.drawnIn)} style={{ color }}>
              <linearGradient id={`${id}-${index}`} x2="0" y2="1">
                <stop offset="0" stopColor="currentColor" stopOpacity={opacity} />
                <stop offset="1" stopColor="currentColor" stopOpacity={0} />
              </linearGradient>
              <path d={drawArea(values) ?? ''} fill={`url(#${id}-${index})`} />
              <path d={drawLine(values) ?? ''} fill="none" stroke="currentColor" strokeWidth={strokeWidth} />
              {marked !== null && <circle cx={x(marked)} cy={y(values[marked] ?? 0)} r={4} fill="currentColor" />}
            </g>
          ))}
        </svg>
      )}
      <div aria-live="polite">
        {picked !== null && (
          <div
            className={styles.tooltip}
            style={x(picked) > width / 2 ? { right: width - x(picked) + 12 } : { left: x(picked) + 12 }}
          >
            <strong>{titles[picked]}</strong>
            {series.map(({ name, color, values }) => (
              <p key={name}>
                <span style={{ color }} aria-hidden>
                  ●
                </span>{' '}
                {name}: {values[picked]?.toLocaleString()}
                {unit}
              </p>
            ))}
          </div>
        )}
      </div>
    </figure>
  );
}
