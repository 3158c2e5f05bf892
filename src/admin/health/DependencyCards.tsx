/*
 * Shows four dependencies of a health report as cards, each with a badge, one large figure and a
 * list of facts. DependencyCards picks the numbers and texts, DependencyCard lays them out, and
 * probeStatusLabel words the badge. On the three cards that have a probe of their own the large
 * figure passes through whenHealthy, so a number is not put forward when its probe is not healthy.
 */
import { Fragment, type ReactNode } from 'react';
import { StatusBadge } from '../../kit/StatusBadge';
import type { DependencyProbe, SystemHealthReport } from '../../shared/adminReports';
import shared from '../admin.module.css';
import { formatFigure, formatPercentValue } from '../format';
import { Card, Figure } from '../parts';
import styles from './health.module.css';
import { probeStatusLabel } from './healthRules';

const NONE = '—';

interface DependencyCardProps {
  title: string;
  probe: DependencyProbe;
  figure: string;
  caption: string;
  /**
   * Shown in the order in which the keys are written; each name is also the React key of its row.
   */
  facts: Record<string, ReactNode>;
}

function DependencyCard({ title, probe, figure, caption, facts }: DependencyCardProps) {
  const { label, variant } = probeStatusLabel(probe);
  return (
    <Card title={title} className={styles.rising} aside={<StatusBadge variant={variant}>{label}</StatusBadge>}>
      <Figure value={figure} caption={caption} />
      <dl className={shared.facts}>
        {Object.entries(facts).map(([name, value]) => (
          <Fragment key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </Fragment>
        ))}
      </dl>
    </Card>
  );
}

/**
 * The caller builds the figure before the status is looked at, so that expression must cope with
 * missing values, as the `?? 0` for the CPU does.
 */
const whenHealthy = ({ status }: DependencyProbe, figure: string) => (status === 'healthy' ? figure : NONE);

/**
 * The probe's own message comes first, and an empty one gives way to the badge's label. The dot
 * has two states, so the words must tell a failed probe from an unconfigured one.
 */
const stateOf = (probe: DependencyProbe) => (
  <span className={styles.dotted} data-state={probe.status === 'healthy' ? 'good' : 'unknown'}>
    {probe.message || probeStatusLabel(probe).label}
  </span>
);

/**
 * The app brings no probe, so one is built from its status: it counts as configured, and anything
 * but 'healthy' reads "Probe failed". Its counts skip whenHealthy and stay visible even then.
 */
export function DependencyCards({ report: { app, sentry, infra, uptime } }: { report: SystemHealthReport }) {
  // The ratios are read by position: last 24 hours, 7 days, 30 days. Without the list all three
  // are undefined and end as dashes.
  const [day, week, month] = uptime.ratios ?? [];
  return (
    <div className={shared.four}>
      <DependencyCard
        title="Project Pulse"
        probe={{ configured: true, status: app.status === 'healthy' ? 'healthy' : 'failed' }}
        figure={formatFigure(app.vitals.users, NONE)}
        caption="Registered Users"
        facts={{ Blocks: formatFigure(app.vitals.blocks, NONE), Sessions: formatFigure(app.vitals.sessions, NONE) }}
      />
      <DependencyCard
        title="Error Hub"
        probe={sentry}
        figure={whenHealthy(sentry, formatFigure(sentry.unresolvedCount, NONE))}
        caption="Recent Open Issues"
        facts={{ Status: stateOf(sentry) }}
      />
      <DependencyCard
        title="Infra Agent"
        probe={infra}
        figure={whenHealthy(infra, formatPercentValue(Math.round(infra.cpu ?? 0)))}
        caption="Avg CPU Load"
        facts={{ 'Core Status': stateOf(infra) }}
      />
      <DependencyCard
        title="Uptime Ratio"
        probe={uptime}
        figure={whenHealthy(uptime, formatPercentValue(day))}
        caption="Last 24h"
        facts={{ '7d': formatPercentValue(week), '30d': formatPercentValue(month) }}
      />
    </div>
  );
}
