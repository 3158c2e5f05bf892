/*
 * Turns a chart series into the text of a standalone SVG file. The plot comes from drawChart as
 * shapes with coordinates of their own, which a translated group moves below the header;
 * background, name, caption and legend are placed in page coordinates. Both sets of shapes pass
 * through the same markup writer, which escapes their values and texts.
 */
import { truncatePreviewText } from './cards';
import { type ChartTheme, chartColor, drawChart, type Shape, textShape } from './chartDrawing';
import type { ChartSeriesEntry, ChartSettings } from './charts';

/**
 * Literal colors, as a file on its own has no stylesheet to take a theme from. chartColor also
 * uses the text color as the fill of the first group.
 */
const THEME: ChartTheme = {
  text: '#1B2232',
  muted: '#5b6271',
  grid: '#e5e7eb',
  surface: '#ffffff',
  emptyPie: '#f1f2f4',
  line: '#3459d1',
};

const WIDTH = 960;
const MARGIN = 32;
const HEADER_HEIGHT = 84;
const CHART_HEIGHT = 380;
const LEGEND_COLUMNS = 3;
const LEGEND_LINE_HEIGHT = 22;
const LEFT_ALIGNED = { textAnchor: 'start' };

/** Names come from people; XML also forbids control characters and unpaired surrogates outright. */
const escapeXml = (text: string | number) =>
  String(text)
    .replace(/[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, ' ')
    .replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

/**
 * Attribute names turn from camel case to hyphens: fontSize becomes font-size. A name that SVG
 * itself writes in camel case, such as viewBox, would be broken by this, so the root element is
 * written by hand.
 */
function toMarkup({ tag, attributes, text = '' }: Shape): string {
  const pairs = Object.entries(attributes).map(
    ([name, value]) => `${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}="${escapeXml(value)}"`,
  );
  return `<${tag} ${pairs.join(' ')}>${escapeXml(text)}</${tag}>`;
}

/**
 * Entry 4 stands in the second column of the second line. Colors go by index, so the series must
 * have the order and length that the chart was drawn with.
 */
function legendShapes(series: readonly ChartSeriesEntry[], top: number): Shape[] {
  return series.flatMap(({ label, text }, index): Shape[] => {
    const x = MARGIN + (index % LEGEND_COLUMNS) * ((WIDTH - 2 * MARGIN) / LEGEND_COLUMNS);
    const y = top + Math.floor(index / LEGEND_COLUMNS) * LEGEND_LINE_HEIGHT;
    return [
      { tag: 'rect', attributes: { x, y, width: 10, height: 10, rx: 3, fill: chartColor(index, THEME) } },
      textShape(`${truncatePreviewText(label, 28)}: ${text}`, x + 16, y + 9, THEME.text, LEFT_ALIGNED),
    ];
  });
}

/** A chart as an SVG file: the screen's drawing on white, under its name and over its legend. */
export function renderChartSvg(
  name: string,
  series: readonly ChartSeriesEntry[],
  { type, caption, showLegend, formatValue }: Pick<ChartSettings, 'type' | 'caption' | 'showLegend' | 'formatValue'>,
): string {
  const canvas = { width: WIDTH - 2 * MARGIN, height: CHART_HEIGHT, theme: THEME, formatValue };
  // drawChart divides the width by the number of groups, so an empty series must not reach it.
  const drawing = series.length > 0 ? drawChart(type, series, canvas) : null;
  const chart = drawing
    ? [...drawing.backdrop, ...drawing.marks.flatMap(({ shapes }) => shapes)]
    : [textShape('No chart data', canvas.width / 2, CHART_HEIGHT / 2, THEME.muted)];
  const legend = showLegend ? series : [];
  const legendTop = HEADER_HEIGHT + CHART_HEIGHT + 20;
  // Seven entries take three lines: 484 + 3 * 22 + 16 = 566. Without a legend the height is 500.
  const height = legendTop + Math.ceil(legend.length / LEGEND_COLUMNS) * LEGEND_LINE_HEIGHT + MARGIN / 2;
  // SVG paints in document order, so the background has to be the first shape.
  const page: Shape[] = [
    { tag: 'rect', attributes: { width: WIDTH, height, fill: THEME.surface } },
    textShape(truncatePreviewText(name, 70), MARGIN, 44, THEME.text, {
      ...LEFT_ALIGNED,
      fontSize: 20,
      fontWeight: 600,
    }),
    textShape(truncatePreviewText(caption, 120), MARGIN, 66, THEME.muted, { ...LEFT_ALIGNED, fontSize: 13 }),
    ...legendShapes(legend, legendTop),
  ];
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${height}" viewBox="0 0 ${WIDTH} ${height}"`,
    ` font-family="Inter, 'DejaVu Sans', Arial, sans-serif"><title>${escapeXml(name)}</title>`,
    ...page.map(toMarkup),
    `<g transform="translate(${MARGIN},${HEADER_HEIGHT})">${chart.map(toMarkup).join('')}</g></svg>`,
  ].join('');
}
