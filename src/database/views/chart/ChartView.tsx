/*
 * Turns the displayed rows into a chart with controls, a legend, notes and a panel of the rows
 * behind an opened group. Settings are read from the view's format, the series is built from rows
 * and settings, and the picture, the legend and the panel work from that series. Changed settings
 * go out through the export hook, which queues their saving; a new format on the view then leads
 * to new settings and a new series.
 */
import { Download } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cx } from '../../../kit';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { chartColor, MAX_CHART_GROUPS } from '../../engine/layouts/chartDrawing';
import { buildChartSeries, type ChartSeriesEntry, readChartSettings } from '../../engine/layouts/charts';
import { compileDayReader } from '../../engine/layouts/days';
import { toggleItem } from '../../engine/layouts/viewFormats';
import cards from '../cards/cards.module.css';
import { RowPanel } from '../cards/RowList';
import { countText, viewTitleProperty } from '../cards/rowText';
import type { DatabaseViewProps } from '../registry';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { BarButton, Swatch, ViewBar } from '../shared/ViewBar';
import { ChartControls } from './ChartControls';
import { ChartPicture, SCREEN_THEME } from './ChartPicture';
import styles from './chart.module.css';
import { useChartExport } from './useChartExport';

interface LegendProps {
  series: readonly ChartSeriesEntry[];
  hidden: readonly string[];
  onToggle: (label: string) => void;
}

function Legend({ series, hidden, onToggle }: LegendProps) {
  // The index is the entry's place in the series and picks its colour, while null marks a hidden
  // group: two shown groups and one hidden give 0, 1, null. A label must not stand in both lists,
  // because it is the key of its entry.
  const entries = [
    ...series.map(({ label, text }, index) => ({ label, text, index })),
    ...hidden.map((label) => ({ label, text: 'Hidden', index: null })),
  ];
  return (
    <div className={styles.legend}>
      {entries.map(({ label, text, index }) => (
        <div key={label} className={cx(styles.legendEntry, index === null && styles.hidden)}>
          <button
            type="button"
            aria-label={`${index === null ? 'Show' : 'Hide'} ${label} group`}
            onClick={() => onToggle(label)}
          >
            <Swatch color={index === null ? 'var(--border-strong)' : chartColor(index, SCREEN_THEME)} />
            <span className={styles.legendLabel}>{label}</span>
          </button>
          {text}
        </div>
      ))}
    </div>
  );
}

/** The rows, counted or summed by group, as bars, a line or a pie. */
export function ChartView({ view, properties }: DatabaseViewProps) {
  const rows = useDisplayedRows();
  // The memo keeps one settings object until the format or the properties change. The memos below
  // compare it by identity and would rebuild on every render without this.
  const settings = useMemo(() => readChartSettings(view.format, properties), [view.format, properties]);
  const { type, groupProperty, hiddenGroups, caption, formatValue } = settings;
  // The limit comes after the spread, so it wins over a field of that name in the settings.
  const series = useMemo(
    () => buildChartSeries(rows, settings.groupProperty, { ...settings, limit: MAX_CHART_GROUPS }, ON_DEVICE),
    [rows, settings],
  );
  // Stays 0 unless the settings leave out undated rows and the group property yields a day reader.
  // If 3 of 10 rows read as null, the count is 3.
  const undatedCount = useMemo(() => {
    const readDay = settings.omitUndated && compileDayReader(settings.groupProperty);
    return readDay ? rows.filter((row) => readDay(row) === null).length : 0;
  }, [rows, settings]);
  // A condition that fails leaves false in the list, which is filtered out before the notes are
  // joined. A status from the export hook takes the place of the notes.
  const notes = [
    type === 'pie' && series.some(({ value }) => value < 0) && 'Groups below zero have no slice.',
    series.length === MAX_CHART_GROUPS && `Showing the ${MAX_CHART_GROUPS} largest groups.`,
    undatedCount > 0 && `Not on the line: ${countText(undatedCount, 'page')} without a date.`,
  ];
  // The export gets the same rows as the chart, so both cover what the view displays.
  const { status, canExport, isExporting, changeSettings, exportChart } = useChartExport(view, rows);
  // Holds the id of the opened series entry, which also serves as the panel's heading. Null means
  // that the panel is closed.
  const [openLabel, setOpenLabel] = useState<string | null>(null);
  // Finds the entry again when the rows or the series change, so an open panel follows them. If
  // the entry is gone from the series, the set of ids is empty and the panel stays open with its
  // empty text.
  const openRows = useMemo(() => {
    const ids = new Set(series.find(({ id }) => id === openLabel)?.rowIds);
    return ids.size > 0 ? rows.filter(({ id }) => ids.has(id)) : [];
  }, [rows, series, openLabel]);

  return (
    <div className={styles.chart}>
      <ViewBar title="Chart" detail={`${countText(rows.length, 'page')} · ${caption}`}>
        {(['svg', 'png'] as const).map((format) => (
          <BarButton
            key={format}
            title={`Export ${format.toUpperCase()}`}
            aria-label={`Export chart as ${format.toUpperCase()}`}
            disabled={!canExport}
            // A button that is disabled for real loses the focus.
            aria-disabled={isExporting}
            onClick={() => void exportChart(format)}
          >
            <Download aria-hidden />
            {format.toUpperCase()}
          </BarButton>
        ))}
      </ViewBar>
      <ChartControls settings={settings} properties={properties} onChange={changeSettings} />
      <p className={cx(styles.status, status?.isError && styles.error)} role={status?.isError ? 'alert' : 'status'}>
        {status?.text ?? notes.filter(Boolean).join(' ')}
      </p>
      <div className={cx(styles.area, type === 'pie' && styles.pie)}>
        {series.length === 0 ? (
          <p className={cx(cards.empty, styles.picture)}>No chart data</p>
        ) : (
          <ChartPicture
            type={type}
            series={series}
            label={type === 'pie' ? `Pie chart grouped by ${groupProperty?.property_name}` : caption}
            formatValue={formatValue}
            onOpen={setOpenLabel}
          />
        )}
        {settings.showLegend && (
          <Legend
            series={series}
            hidden={hiddenGroups}
            onToggle={(label) => changeSettings({ hidden_chart_groups: toggleItem(hiddenGroups, label) })}
          />
        )}
      </div>
      {openLabel !== null && (
        <RowPanel
          key={openLabel}
          label={`${openLabel} drilldown rows`}
          heading={openLabel}
          closeLabel="Close chart drilldown"
          emptyText="No matching rows"
          rows={openRows}
          titleProperty={viewTitleProperty(properties)}
          onClose={() => setOpenLabel(null)}
        />
      )}
    </div>
  );
}
