/*
 * Reads the health report every 30 seconds and shows it as dependency cards, monitoring coverage
 * and a latency chart. SystemHealthTab wraps SystemHealth in OperatorsOnly, and as the query and
 * its timer live in a hook inside SystemHealth, they start only for an operator. SystemHealth then
 * chooses between failure, loading and the full view. Once a report has arrived it stays on
 * screen, and a later error is shown above the cards.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { useEffect } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { SettingsStatus } from '../../kit/SettingsPanel';
import { StatePanel } from '../../kit/States';
import type { SystemHealthReport } from '../../shared/adminReports';
import { AreaChart } from '../AreaChart';
import shared from '../admin.module.css';
import { readHealthReport } from '../adminCalls';
import { Card, Figure, OperatorsOnly, TabHeader } from '../parts';
import { CoverageSection } from './CoverageSection';
import { DependencyCards } from './DependencyCards';
import styles from './health.module.css';

const POLL_MS = 30_000;
/**
 * The query and the timer must use the same key, or the timer would cancel and refetch some other
 * entry.
 */
const queryKey = ['admin-health'];

/**
 * A latency of 0 still prints as "0ms", since only a value that is not a number gives the dash. A
 * missing history and an empty one both lead to the empty panel.
 */
function Performance({ current, history }: SystemHealthReport['app']['latency']) {
  return (
    <Card
      title="Project Performance"
      description="Database latency tracking over the last 20 snapshots."
      className={cx(styles.rising, styles.last)}
      aside={<Figure value={typeof current === 'number' ? `${current}ms` : '—'} caption="Current Speed" />}
    >
      {history?.length ? (
        <AreaChart
          label="Database latency"
          kind="measurements"
          unit="ms"
          height={300}
          titles={history.map(({ recorded_at }) => new Date(recorded_at).toLocaleTimeString())}
          series={[{ name: 'Latency', color: 'var(--accent-text)', values: history.map((one) => one.metric_value) }]}
        />
      ) : (
        <StatePanel
          state="empty"
          text="No latency history has been recorded yet. Current dependency checks are still shown above."
        />
      )}
    </Card>
  );
}

/** Each poll replaces a read that is still under way, so that one without a reply cannot stop the polling. */
function useHealthReport() {
  const queries = useQueryClient();
  useEffect(() => {
    const timer = setInterval(async () => {
      // Awaited so that the old read is out of the way before the next begins; a refetch alone can
      // join a first read that is still waiting for its reply.
      await queries.cancelQueries({ queryKey });
      await queries.refetchQueries({ queryKey });
    }, POLL_MS);
    return () => clearInterval(timer);
  }, [queries]);
  return useQuery({ queryKey, queryFn: readHealthReport, ...READ_ONCE });
}

function SystemHealth() {
  // isFetching is true for the timer's reads as well as for the button's, so the button also turns
  // busy at each poll.
  const { data: report, error, isFetching, refetch } = useHealthReport();
  // Both are tested because a failed poll leaves the earlier report in place beside the error.
  if (!report && error) {
    return (
      <StatePanel state="failed" title="Health checks could not be loaded" text={error.message} onRetry={refetch} />
    );
  }
  // Neither report nor error means that the first read has not ended. Below this point the report
  // is known to exist.
  if (!report) {
    return <StatePanel state="loading" text="Checking configured dependencies..." />;
  }
  // Taken from the report's overall status; it is not worked out again from the cards, and it sets
  // only the line above the title.
  const isHealthy = report.status === 'healthy';
  return (
    <>
      <TabHeader
        eyebrow={
          <span className={styles.dotted} data-state={isHealthy ? 'good' : 'attention'}>
            {isHealthy ? 'Dependency checks passed' : 'One or more dependency checks need attention'}
          </span>
        }
        title="System Health"
        description="Live dependency checks, service metrics, and independently evaluated monitoring coverage for TalvoMindra."
      >
        <Button variant="outline" size="sm" busy={isFetching} onClick={() => void refetch()}>
          <RefreshCw className={cx(isFetching && shared.turning)} aria-hidden size={14} />
          {isFetching ? 'Syncing...' : 'Force Sync'}
        </Button>
      </TabHeader>
      {error && <SettingsStatus type="error">{error.message}</SettingsStatus>}
      <DependencyCards report={report} />
      <CoverageSection coverage={report.coverage} />
      <Performance {...report.app.latency} />
    </>
  );
}

/**
 * The gate has to stand outside SystemHealth: a check within it would come after its hooks had
 * already begun to read.
 */
export function SystemHealthTab() {
  return (
    <OperatorsOnly refusal="Admin access is required to view detailed system health.">
      <SystemHealth />
    </OperatorsOnly>
  );
}
