import { createElement, memo } from 'react';
import { type ChartTheme, drawChart, type Shape } from '../../engine/layouts/chartDrawing';
import type { ChartSeriesEntry, ChartSettings, ChartType } from '../../engine/layouts/charts';
import { useElementWidth } from '../scrolling/useElementSize';
import styles from './chart.module.css';

export const SCREEN_THEME: ChartTheme = {
  text: 'var(--text)',
  muted: 'var(--text-muted)',
  grid: 'var(--border)',
  surface: 'var(--surface)',
  emptyPie: 'var(--surface-hover)',
  line: 'var(--accent)',
};

const toElements = (shapes: readonly Shape[]) =>
  shapes.map(({ tag, attributes, text }, key) => createElement(tag, { key, ...attributes }, text));

/** Texts are drawn outside the buttons, where a screen reader can read them and no later mark covers them. */
const isText = ({ tag }: Shape) => tag === 'text';

interface ChartPictureProps {
  type: ChartType;
  series: readonly ChartSeriesEntry[];
  label: string;
  formatValue: ChartSettings['formatValue'];
  onOpen: (entryId: string) => void;
}

/** The chart at the width that it is given; each bar, point or slice opens its rows. */
export const ChartPicture = memo(function ChartPicture({
  type,
  series,
  label,
  formatValue,
  onOpen,
}: ChartPictureProps) {
  const [frame, width] = useElementWidth();
  const height = width < 480 ? 280 : 360;
  const drawing = width > 0 ? drawChart(type, series, { width, height, theme: SCREEN_THEME, formatValue }) : null;
  return (
    <div ref={frame} className={styles.picture} style={{ height }}>
      {drawing && (
        // biome-ignore lint/a11y/useSemanticElements: SVG has no such element
        <svg width={width} height={height} viewBox={`0 0 ${width} ${height}`} role="group" aria-label={label}>
          {toElements(drawing.backdrop)}
          {drawing.marks.map(({ entry, shapes }) => (
            // biome-ignore lint/a11y/useSemanticElements: SVG has no buttons
            <g
              key={entry.id}
              className={styles.mark}
              role="button"
              tabIndex={0}
              aria-label={`Open drilldown for ${entry.label}`}
              onClick={() => onOpen(entry.id)}
              onKeyDown={(event) => {
                if (event.key !== 'Enter' && event.key !== ' ') return;
                event.preventDefault();
                onOpen(entry.id);
              }}
            >
              <title>{`${entry.label}: ${entry.text}`}</title>
              {toElements(shapes.filter((shape) => !isText(shape)))}
            </g>
          ))}
          <g pointerEvents="none">{toElements(drawing.marks.flatMap(({ shapes }) => shapes.filter(isText)))}</g>
        </svg>
      )}
    </div>
  );
});
