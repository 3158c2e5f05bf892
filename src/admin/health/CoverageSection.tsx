/*
 * Shows the monitoring signals of a health report and marks each as unverified once its evidence
 * runs out, without waiting for a new report. useEvaluationTime supplies the time and causes a
 * render when the next deadline passes. CoverageSection hands that one time to the cards, and each
 * card checks its own signal against it.
 */
import { useEffect, useState } from 'react';
import { StatePanel } from '../../kit/States';
import { StatusBadge } from '../../kit/StatusBadge';
import type { Coverage, CoverageSignal } from '../../shared/adminReports';
import shared from '../admin.module.css';
import { localTime } from '../format';
import { Card } from '../parts';
import { COVERAGE_SIGNAL_LABELS, coverageStatusVariant, isExpired, nextDeadline } from './healthRules';

/**
 * Browsers keep a timeout's delay in a signed 32-bit integer, about 24.8 days, and a longer one
 * would overflow and fire at once. A longer wait is cut to this length, after which evaluate
 * simply schedules the rest.
 */
const LONGEST_TIMEOUT_MS = 2 ** 31 - 1;

/** The time, read again whenever a signal's deadline passes and when the window wakes up. */
function useEvaluationTime(coverage: Coverage | undefined): number {
  const [time, setTime] = useState(Date.now);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const evaluate = () => {
      // A focus or visibility event can arrive while a timer is pending; clearing it first keeps a
      // single timer running.
      clearTimeout(timer);
      const now = Date.now();
      setTime(now);
      // nextDeadline looks only at deadlines after `now`, so the wait is above zero. With none
      // left it is infinite, and no timer is set.
      const wait = nextDeadline(coverage, now) - now;
      if (Number.isFinite(wait)) timer = setTimeout(evaluate, Math.min(wait, LONGEST_TIMEOUT_MS));
    };
    evaluate();
    // Timers can be held back while a tab is hidden or the machine sleeps, so coming back
    // evaluates again at once.
    window.addEventListener('focus', evaluate);
    document.addEventListener('visibilitychange', evaluate);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('focus', evaluate);
      document.removeEventListener('visibilitychange', evaluate);
    };
  }, [coverage]);
  return time;
}

function CoverageSignalCard({ label, signal, now }: { label: string; signal: CoverageSignal; now: number }) {
  const hasExpired = isExpired(signal, now);
  // Only a signal with the status 'verified' can expire, as deadlineOf gives the others an
  // infinite deadline. 'unverified' has no entry in the variant map, so its badge turns neutral.
  const status = hasExpired ? 'unverified' : signal.status;
  return (
    <Card
      title={label}
      description={signal.detail}
      aside={<StatusBadge variant={coverageStatusVariant(status)}>{status}</StatusBadge>}
    >
      {hasExpired && <p>Evidence expired. Refresh after the owning check is renewed.</p>}
      <div className={shared.small}>
        <p>{signal.observedAt ? `Observed ${localTime(signal.observedAt)}` : 'No accepted observation yet'}</p>
        {signal.expiresAt && (
          <p>
            Evidence deadline (UTC): <time dateTime={signal.expiresAt}>{signal.expiresAt}</time>
          </p>
        )}
      </div>
    </Card>
  );
}

export function CoverageSection({ coverage }: { coverage: Coverage | undefined }) {
  const now = useEvaluationTime(coverage);
  // Signals are used only when the coverage is 'available'; any other status, or no coverage at
  // all, leads to the empty panel.
  const signals = coverage?.status === 'available' ? coverage.signals : undefined;
  return (
    <Card
      title="Monitoring coverage"
      description="Fennick evaluates provider setup, fresh evidence, and alert acceptance for this app. These results are separate from the dependency checks above."
    >
      {coverage?.checkedAt && <p className={shared.small}>Checked {localTime(coverage.checkedAt)}</p>}
      {signals && coverage?.evidenceError && (
        <p role="status">Coverage evidence needs attention: {coverage.evidenceError}</p>
      )}
      {signals ? (
        <div className={shared.two}>
          {Object.entries(COVERAGE_SIGNAL_LABELS).map(
            ([key, label]) =>
              signals[key] && <CoverageSignalCard key={key} label={label} signal={signals[key]} now={now} />,
          )}
        </div>
      ) : (
        <StatePanel
          state="empty"
          text="Monitoring coverage is unavailable. Dependency checks above remain current. Try Force Sync later."
        />
      )}
    </Card>
  );
}
