/*
 * Turns one growth report into the panels of its tab: scorecards, a daily chart, a digest, a map,
 * a funnel and a channel table. GrowthFigures receives the report and hands the same object to
 * each panel, which takes out the parts it draws; nothing is kept in state between renders. In the
 * text, a null count or rate reads "Unavailable", so that an unmeasured figure is not taken for a
 * zero. Days and map points are checked one at a time against their schemas, so a malformed entry
 * drops out without taking its panel with it.
 */
import { Fragment } from 'react';
import { cx } from '../../kit/cx';
import { StatePanel } from '../../kit/States';
import { StatusBadge } from '../../kit/StatusBadge';
import { type GrowthReport, growthDay, growthMapPoint } from '../../shared/adminReports';
import { AreaChart } from '../AreaChart';
import shared from '../admin.module.css';
import { formatFigure, formatPercentValue } from '../format';
import { Card, Figure } from '../parts';
import { GrowthMap } from './GrowthMap';
import styles from './growth.module.css';

type Props = { report: GrowthReport };

/**
 * The key picks a field both in the report's totals and in each day, so the two must go on sharing
 * these names. `as const` keeps the keys literal, which lets them index those types.
 */
const SERIES = [
  { key: 'traffic', name: 'Traffic', color: 'var(--traffic)' },
  { key: 'signups', name: 'Signups', color: 'var(--signups)' },
] as const;

/**
 * Gives a missing rate the same word as a missing count, where the shared formatter would put a
 * dash: 12 becomes "12%", null becomes "Unavailable".
 */
const formatRate = (rate: number | null) => formatPercentValue(rate, 'Unavailable');

/** A calendar day in the viewer's short form; any other label as it came. */
const dayLabel = (date: string) =>
  /^\d{4}-\d\d-\d\d$/.test(date)
    ? new Date(date).toLocaleDateString(undefined, { month: 'short', day: 'numeric', timeZone: 'UTC' })
    : date;

/**
 * A series is drawn only when its total was measured. With traffic null and signups 40 the chart
 * holds signups alone; with both null a card of explanation takes its place.
 */
function Acquisition({ report: { totals, chartData } }: Props) {
  // Null alone counts as unmeasured. A total of 0 passes, so a measured but quiet range still gets
  // its chart.
  const measured = SERIES.filter(({ key }) => totals[key] !== null);
  if (measured.length === 0) {
    return (
      <Card
        title="Acquisition tracking unavailable"
        description="Landing and signup event producers have not been verified. Lifecycle events are still reported below."
      />
    );
  }
  // For a day that fails the schema `data` is undefined, and flatMap spreads the empty array, so
  // the day disappears. Labels and values both come from this filtered list and so stay in step,
  // index for index.
  const days = chartData.flatMap((day) => growthDay.safeParse(day).data ?? []);
  // A date-only string is parsed as midnight UTC, which is why dayLabel also formats in UTC; in a
  // zone west of Greenwich the 5th would otherwise read as the 4th.
  const labels = days.map(({ date }) => dayLabel(date));
  return (
    <Card title="Performance Overview" description="Daily acquisition vs. total site engagement">
      <AreaChart
        label="Daily traffic and signups"
        kind="counts"
        height={400}
        titles={labels}
        axisLabels={labels}
        series={measured.map(({ key, ...look }) => ({ ...look, values: days.map((day) => day[key] ?? 0) }))}
      />
    </Card>
  );
}

/**
 * Takes the first channel and the first location without sorting, so the order of the report's
 * lists decides what is named here.
 */
function Digest({ report: { utmPerformance, topLocations } }: Props) {
  const [best] = utmPerformance;
  // The type check lets a rate of 0 through as " (0% conversion)", while a null rate or an empty
  // list adds nothing.
  const rate = typeof best?.rate === 'number' ? ` (${best.rate}% conversion)` : '';
  return (
    <Card title="Growth Intelligence">
      <dl className={styles.digest}>
        <dt className={shared.small}>Top Engine</dt>
        <dd>{best?.source ? best.source + rate : 'Unavailable until channel events are recorded'}</dd>
        <dt className={shared.small}>Best Region</dt>
        <dd>{topLocations[0]?.name || 'Unavailable until location events are recorded'}</dd>
      </dl>
    </Card>
  );
}

/**
 * Chooses between map and message by the points that pass the schema, not by the raw list. The
 * cities stand in the same card and show only when at least one point does.
 */
function Presence({ report: { mapPoints, topCities } }: Props) {
  const points = mapPoints.flatMap((point) => growthMapPoint.safeParse(point).data ?? []);
  if (points.length === 0) {
    return <StatePanel state="empty" text="Acquisition geography has not been recorded for this range." />;
  }
  return (
    <Card title="Global Presence" description="Acquisition distribution and regional clusters">
      <div className={cx(shared.split, styles.twoToOne)}>
        <GrowthMap points={points} />
        <div className={styles.cities}>
          <h4>Top Cities</h4>
          <dl className={shared.facts}>
            {topCities.map(({ name, value }) => (
              <Fragment key={name}>
                <dt>{name}</dt>
                <dd>
                  <StatusBadge>{formatFigure(value)}</StatusBadge>
                </dd>
              </Fragment>
            ))}
          </dl>
        </div>
      </div>
    </Card>
  );
}

/**
 * Text and bar are guarded apart: a null value reads "Unavailable" without a rate, and a null pct
 * gives a bar of zero width. Each bar is 0.15 fainter than the one before, so the third has an
 * opacity of 0.7.
 */
function Funnel({ report }: Props) {
  return (
    <Card title="Conversion Funnel">
      {report.funnelStages.map(({ name, value, pct }, index) => (
        <div key={name} className={styles.stage}>
          <span>{name}</span>
          <span className={shared.muted}>
            {value === null ? 'Unavailable' : `${formatFigure(value)} (${formatRate(pct)})`}
          </span>
          <div className={styles.track}>
            <div style={{ width: `${pct ?? 0}%`, opacity: 1 - 0.15 * index }} />
          </div>
        </div>
      ))}
    </Card>
  );
}

/**
 * Rows are keyed by source, so a source must appear once in the list. An empty list keeps the
 * column heads and adds one row across all four columns.
 */
function Channels({ report: { utmPerformance } }: Props) {
  return (
    <Card title="Channel Performance" description="UTM attribution and signup rate">
      <div className={shared.scroller}>
        <table className={shared.table}>
          <thead>
            <tr>
              <th>Source</th>
              <th>Traffic</th>
              <th>Signups</th>
              <th>Rate</th>
            </tr>
          </thead>
          <tbody>
            {utmPerformance.map(({ source, land, signup, rate }) => (
              <tr key={source}>
                <td className={styles.source}>{source}</td>
                <td>{formatFigure(land)}</td>
                <td>{formatFigure(signup)}</td>
                <td>{formatRate(rate)}</td>
              </tr>
            ))}
            {utmPerformance.length === 0 && (
              <tr>
                <td colSpan={4} className={shared.muted}>
                  Channel attribution is unavailable for this range.
                </td>
              </tr>
            )}
          </tbody>
        </table>
      </div>
    </Card>
  );
}

export function GrowthFigures({ report }: Props) {
  const { traffic, signups, activation, revenue } = report.totals;
  // The values are finished strings by now. Figure gives a value without digits its own class,
  // which is how "Unavailable" is set apart without a flag.
  const scorecards = [
    ['Site Traffic', formatFigure(traffic), 'Lander visibility'],
    ['New Signups', formatFigure(signups), 'Acquisition velocity'],
    ['Activation Rate', formatRate(activation), 'Onboarding completion'],
    ['Paid Conversion', formatFigure(revenue), 'Revenue stream'],
  ] as const;
  return (
    <div className={styles.report}>
      <div className={shared.four}>
        {scorecards.map(([title, value, caption]) => (
          <Card key={title} title={title}>
            <Figure value={value} caption={caption} />
          </Card>
        ))}
      </div>
      <div className={cx(shared.split, styles.threeToOne)}>
        <Acquisition report={report} />
        <Digest report={report} />
      </div>
      <Presence report={report} />
      <div className={cx(shared.split, styles.oneToTwo)}>
        <Funnel report={report} />
        <Channels report={report} />
      </div>
    </div>
  );
}
