/*
 * Shows the recent runs of one saved automation and the time of its next scheduled run. Both come
 * from a single query that polls, can be refreshed by hand and is invalidated by useAutomations
 * after a save.
 */
import { useQuery } from '@tanstack/react-query';
import { DatabaseAutomationService } from '../../../data/databases/DatabaseAutomationService';
import { Button } from '../../../kit';
import { Alert, Hint } from '../forms/fields';
import styles from './automations.module.css';

const POLL_MS = 15_000;

/**
 * Shared with useAutomations, whose invalidation reaches this query only while both build the same
 * key.
 */
export const runHistoryKey = (automationId: string | undefined) => ['automation-runs', automationId];

/**
 * Uses the locale and time zone of the reader. A text that is no date gives "Invalid Date" and
 * does not throw.
 */
const localTime = (time: string) => new Date(time).toLocaleString();

/** The latest runs of a saved automation. Polling pauses while the page is hidden. */
export function RunHistory({ automationId }: { automationId: string }) {
  const { data, error, refetch } = useQuery({
    queryKey: runHistoryKey(automationId),
    // If either request fails, the whole poll fails. The runs of the last good poll then stay
    // listed below the alert, and the next poll tries again.
    queryFn: () =>
      Promise.all([
        DatabaseAutomationService.listRuns(automationId),
        DatabaseAutomationService.getAutomation(automationId),
      ]),
    refetchInterval: POLL_MS,
    retry: false,
    gcTime: 0,
  });
  // Until the first answer the list is empty, which is why the "No runs yet" hint also checks that
  // data exists.
  const [runs = [], automation] = data ?? [];
  return (
    <section className={styles.history} aria-label="Automation run history">
      <header>
        <h5>Recent runs</h5>
        <Button variant="ghost" size="sm" onClick={() => void refetch()}>
          Refresh runs
        </Button>
      </header>
      {error && <Alert>Could not refresh run history: {error.message}</Alert>}
      {automation?.next_run_at && <Hint>Next scheduled run: {localTime(automation.next_run_at)}</Hint>}
      {data && !error && runs.length === 0 && (
        <Hint>
          No runs yet. Activate this automation and trigger a matching change, or wait for its scheduled time.
        </Hint>
      )}
      <ol>
        {runs.map(({ id, status, created_at, error: failure, result }) => (
          <li key={id}>
            <strong data-status={status}>{status}</strong> <time dateTime={created_at}>{localTime(created_at)}</time>
            {failure && <Hint>{failure}. Correct the rule and trigger a new matching change.</Hint>}
            {result?.skipped && <Hint>{result.skipped}</Hint>}
            {status === 'succeeded' && <Hint>{result?.effects ?? 0} actions applied</Hint>}
          </li>
        ))}
      </ol>
    </section>
  );
}
