/*
 * Loads the growth report for a chosen range and decides which of its states to show. The range is
 * part of the query key, so each range has its own cache entry. absenceOf turns a report without
 * events into a reason, and the render then tries failure, loading, absence and figures in that
 * order. Someone without an operator's role is sent to the dashboard, and the query stays disabled
 * for them.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Navigate } from 'react-router';
import { isOwnerOrAdminRole } from '../../core/auth/roles';
import { useAuth } from '../../core/auth/useAuth';
import { SelectField } from '../../kit/Select';
import { SettingsInfoCard } from '../../kit/SettingsPanel';
import { StatePanel } from '../../kit/States';
import { VisuallyHidden } from '../../kit/VisuallyHidden';
import { GROWTH_RANGES, type GrowthRange, type GrowthReport, growthRange } from '../../shared/adminReports';
import { readGrowthReport } from '../adminCalls';
import { SourceLine, TabHeader } from '../parts';
import { GrowthFigures } from './GrowthFigures';
import styles from './growth.module.css';

/**
 * The value is the schema's own name for the range and the label takes its number of days from
 * GROWTH_RANGES, so both must know a range before it can be offered.
 */
const RANGE_OPTIONS = growthRange.options.map((value) => ({ value, label: `${GROWTH_RANGES[value]} Days` }));

/** Why a report has nothing to show; null when it has. Missing figures are never shown as zeros. */
function absenceOf({ instrumentationAvailable, eventCount, truncated }: GrowthReport) {
  // This comes first because without instrumentation an event count of zero says nothing about
  // activity.
  if (!instrumentationAvailable) {
    return {
      title: 'Growth instrumentation unavailable',
      description:
        'No persisted event producer has been verified for the growth contract yet. Activation and lifecycle scorecards remain unavailable rather than displaying zero activity.',
    };
  }
  // One event is enough to show figures, even in a truncated report; GrowthTab then adds its
  // notice above them.
  if (eventCount > 0) return null;
  // With no events found, `truncated` tells a scan that stopped early from a range that was
  // searched to the end.
  return truncated
    ? {
        title: 'Growth data incomplete',
        description:
          'The event safety limit was reached after scanning the first 10,000 persisted events. No events in this time range were found in that partial scan; newer activity may have been omitted.',
      }
    : {
        title: 'No growth data yet',
        description:
          'No analytics events were found in this time range. Metrics will appear after real events are recorded.',
      };
}

export function GrowthTab() {
  const isOperator = isOwnerOrAdminRole(useAuth().role);
  const [chosenRange, setChosenRange] = useState<GrowthRange | null>(null);
  // Null means that nothing has been picked yet, and 30 days then applies. It is kept apart from
  // an explicit '30d' because hasSelector needs to know whether a choice was made.
  const range = chosenRange ?? '30d';
  const {
    data: report,
    error,
    refetch,
  } = useQuery({
    queryKey: ['admin-growth-stats', range],
    queryFn: () => readGrowthReport(range),
    enabled: isOperator,
  });
  // The redirect stands after the hooks, since React needs the same hooks to run on every render.
  if (!isOperator) return <Navigate to="/dashboard" replace />;

  // Undefined while there is no report, null when the report has figures, and otherwise the title
  // and description to show.
  const absence = report && absenceOf(report);
  // An error outranks data: after a failed refetch the query still holds the earlier report, yet
  // the failure panel is what appears.
  const hasFigures = !error && report && !absence;
  // Once used, the selector stays: a week without events must not take away the way back.
  const hasSelector = hasFigures || chosenRange !== null;
  return (
    <>
      {(hasSelector || (absence && !error)) && (
        <TabHeader
          title="Growth"
          description={
            absence
              ? 'Real TalvoMindra acquisition and lifecycle analytics.'
              : "Monitor TalvoMindra's acquisition and conversion lifecycle."
          }
        >
          {hasSelector && (
            <SelectField
              className={styles.range}
              aria-label="Time range"
              options={RANGE_OPTIONS}
              value={range}
              onValueChange={setChosenRange}
            />
          )}
        </TabHeader>
      )}
      {error ? (
        <StatePanel state="failed" title="Growth data unavailable" text={error.message} onRetry={refetch} />
      ) : !report ? (
        <StatePanel state="loading" text={<VisuallyHidden>Loading persisted growth metrics</VisuallyHidden>} />
      ) : absence ? (
        <StatePanel state="empty" title={absence.title} text={absence.description} />
      ) : (
        <>
          <SourceLine {...report} />
          {report.truncated && (
            <SettingsInfoCard role="status">
              The event safety limit was reached. This report contains only the first 10,000 persisted events and may
              omit newer activity.
            </SettingsInfoCard>
          )}
          <GrowthFigures report={report} />
        </>
      )}
    </>
  );
}
