import { scaleLinear } from 'd3-scale';
import { arc, pie } from 'd3-shape';
import { truncatePreviewText } from './cards';
import { CHART_COLORS, type ChartSeriesEntry, type ChartType } from './charts';

/** One SVG element. The screen renders these with React; the export writes them as text. */
export interface Shape {
  tag: 'rect' | 'path' | 'circle' | 'text';
  attributes: Record<string, string | number>;
  text?: string;
}

export interface ChartDrawing {
  /** Axes, grid and the line of a line chart. */
  backdrop: Shape[];
  /** What stands for each group. */
  marks: Array<{ entry: ChartSeriesEntry; shapes: Shape[] }>;
}

export interface ChartTheme {
  text: string;
  muted: string;
  grid: string;
  surface: string;
  emptyPie: string;
  line: string;
}

interface Canvas {
  width: number;
  height: number;
  theme: ChartTheme;
  /** Writes the numbers along the axis. */
  formatValue: (value: number) => string;
}

/** More groups than this cannot be told apart; a chart shows the largest. */
export const MAX_CHART_GROUPS = 400;

const FONT_SIZE = 12;
/** A generous average, as the text cannot be measured on the server. */
const CHARACTER_WIDTH = 7;
const TOP = 24;
const BOTTOM = 32;
const MIN_BAR_SHARE = 0.08;
const INK_ON_COLOR = '#ffffff';
/** Where a line chart has its lowest and its highest value, as shares of its height. */
const LINE_RANGE = [0.92, 0.14];

/** The first color is the product's ink, which a dark theme turns light. */
export const chartColor = (index: number, { text }: Pick<ChartTheme, 'text'>): string =>
  index % CHART_COLORS.length === 0 ? text : (CHART_COLORS[index % CHART_COLORS.length] ?? text);

export function textShape(text: string, x: number, y: number, fill: string, others: Shape['attributes'] = {}): Shape {
  return { tag: 'text', text, attributes: { x, y, fill, fontSize: FONT_SIZE, textAnchor: 'middle', ...others } };
}

const rule = (from: number, to: number, y: number, stroke: string): Shape => ({
  tag: 'path',
  attributes: { d: `M${from},${Math.round(y) + 0.5}H${to}`, stroke },
});

/** Each group gets an equal slot along the bottom, with as many labels as fit. */
function layOutSlots(series: readonly ChartSeriesEntry[], left: number, { width, height, theme }: Canvas) {
  const slot = (width - left) / series.length;
  const labels = [...new Set(series.map(({ label }) => label))];
  const cut = new Set(labels.map((label) => truncatePreviewText(label, Math.floor(slot / CHARACTER_WIDTH))));
  // Cut short, the days of a month all read "December…": then only some get a label, but a whole one.
  const isReadable = slot >= 48 && cut.size > labels.length / 2;
  const longest = Math.max(...labels.map((label) => label.length));
  const every = isReadable ? 1 : Math.ceil(((Math.min(longest, 18) + 2) * CHARACTER_WIDTH) / slot);
  const xOf = (index: number) => left + (index + 0.5) * slot;
  return {
    slot,
    xOf,
    /** The target for the pointer, and the label below the mark. */
    frameOf({ label }: ChartSeriesEntry, index: number): Shape[] {
      const x = xOf(index);
      const target = { x: x - slot / 2, y: 0, width: slot, height, rx: 4, fill: 'none', pointerEvents: 'all' };
      const shapes: Shape[] = [{ tag: 'rect', attributes: target }];
      const room = every * slot;
      if (index % every === Math.floor(every / 2) && x + room / 2 <= width + 1) {
        shapes.push(
          textShape(truncatePreviewText(label, Math.floor(room / CHARACTER_WIDTH)), x, height - 6, theme.muted),
        );
      }
      return shapes;
    },
  };
}

/** Digits are wider than an average character, and the signs between them narrower. */
const numberWidth = (text: string): number => 8 * text.length - 4 * (text.match(/[.,]/g)?.length ?? 0);

/** A mark's value, where there is room for it. */
function valueText(text: string, x: number, y: number, room: number, fill: string, outline = {}): Shape[] {
  return numberWidth(text) + 4 <= room ? [textShape(text, x, y, fill, { fontWeight: 600, ...outline })] : [];
}

function valueScale(series: readonly ChartSeriesEntry[], height: number) {
  const values = series.map(({ value }) => value);
  const [low, high] = [Math.min(0, ...values), Math.max(0, ...values)];
  // Even the shortest bar below zero must end above the labels.
  return scaleLinear([low, low === high ? 1 : high], [height - BOTTOM - (low < 0 ? TOP : 0), TOP]);
}

function drawBars(series: readonly ChartSeriesEntry[], canvas: Canvas): ChartDrawing {
  const { slot, xOf, frameOf } = layOutSlots(series, 0, canvas);
  const y = valueScale(series, canvas.height);
  const zero = y(0);
  const width = Math.max(1, Math.min(96, slot * 0.66));
  const minHeight = MIN_BAR_SHARE * (canvas.height - BOTTOM - TOP);
  return {
    backdrop: [rule(0, canvas.width, zero, canvas.theme.grid)],
    marks: series.map((entry, index) => {
      const height = Math.max(minHeight, Math.abs(y(entry.value) - zero));
      const top = entry.value < 0 ? zero : zero - height;
      const fill = chartColor(index, canvas.theme);
      const bar = { x: xOf(index) - width / 2, y: top, width, height, rx: Math.min(3, width / 4), fill };
      const ink = fill === canvas.theme.text ? canvas.theme.surface : INK_ON_COLOR;
      const inside = valueText(entry.text, xOf(index), top + 16, width, ink);
      const value = inside.length > 0 ? inside : valueText(entry.text, xOf(index), top - 8, slot, canvas.theme.text);
      return { entry, shapes: [...frameOf(entry, index), { tag: 'rect', attributes: bar }, ...value] };
    }),
  };
}

function drawLine(series: readonly ChartSeriesEntry[], canvas: Canvas): ChartDrawing {
  const { theme, formatValue } = canvas;
  const values = series.map(({ value }) => value);
  const y = scaleLinear(
    [Math.min(0, ...values), Math.max(1, ...values)],
    LINE_RANGE.map((share) => share * canvas.height),
  );
  const isWhole = series.every(({ value }) => Number.isInteger(value));
  // A property without decimals would write several ticks as the same number.
  const isWritten = (tick: number) => !isWhole && formatValue(tick) !== formatValue(Math.round(tick));
  const ticks = y.ticks(4).filter((tick) => Number.isInteger(tick) || isWritten(tick));
  const left = Math.max(...ticks.map((tick) => numberWidth(formatValue(tick)))) + 12;
  const { slot, xOf, frameOf } = layOutSlots(series, left, canvas);
  const d = series.map(({ value }, index) => `${index === 0 ? 'M' : 'L'}${xOf(index)},${y(value)}`).join('');
  const isDense = slot < 12;
  // A steep line runs through the value of its point.
  const outline = { stroke: theme.surface, strokeWidth: 5, strokeLinejoin: 'round', paintOrder: 'stroke' };
  return {
    backdrop: [
      ...ticks.flatMap((tick) => [
        rule(left, canvas.width, y(tick), theme.grid),
        textShape(formatValue(tick), left - 8, y(tick) + 4, theme.muted, { textAnchor: 'end' }),
      ]),
      {
        tag: 'path',
        attributes: { d, fill: 'none', stroke: theme.line, strokeWidth: isDense ? 1.5 : 3, strokeLinejoin: 'round' },
      },
    ],
    marks: series.map((entry, index) => {
      const fill = chartColor(index, theme);
      const point = { cx: xOf(index), cy: y(entry.value), r: 6, fill, stroke: theme.surface, strokeWidth: 2 };
      const value = valueText(entry.text, point.cx, point.cy - 12, slot, theme.text, outline);
      const frame = [...frameOf(entry, index), ...value];
      return { entry, shapes: isDense ? frame : [...frame, { tag: 'circle', attributes: point }] };
    }),
  };
}

function drawPie(series: readonly ChartSeriesEntry[], { width, height, theme }: Canvas): ChartDrawing {
  const outerRadius = Math.min(width / 2 - 44, height / 2 - TOP);
  const transform = `translate(${width / 2},${height / 2})`;
  const sizes = series.map(({ value }) => Math.max(0, value));
  const total = sizes.reduce((sum, size) => sum + size, 0);
  if (total === 0) {
    return {
      backdrop: [{ tag: 'circle', attributes: { r: outerRadius, transform, fill: theme.emptyPie } }],
      marks: [],
    };
  }
  const slices = pie<number>().sortValues(null)(sizes);
  const marks = series.flatMap((entry, index) => {
    const slice = slices[index];
    if (!slice || slice.value === 0) return [];
    const share = slice.value / total;
    const d = arc()({ ...slice, innerRadius: 0, outerRadius }) ?? '';
    const outline = { stroke: theme.surface, strokeWidth: series.length > 40 ? 0 : 2, strokeLinejoin: 'round' };
    const shapes: Shape[] = [{ tag: 'path', attributes: { d, transform, fill: chartColor(index, theme), ...outline } }];
    const [x, y] = arc().centroid({ ...slice, innerRadius: outerRadius + 20, outerRadius: outerRadius + 20 });
    if (share >= 0.04) shapes.push(textShape(`${Math.round(share * 100)}%`, x, y + 4, theme.muted, { transform }));
    return [{ entry, shapes }];
  });
  return { backdrop: [], marks };
}

/** The picture of a series that is not empty. */
export function drawChart(type: ChartType, series: readonly ChartSeriesEntry[], canvas: Canvas): ChartDrawing {
  return { bar: drawBars, line: drawLine, pie: drawPie }[type](series, canvas);
}
