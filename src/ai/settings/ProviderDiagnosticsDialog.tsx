/*
 * Shows provider diagnostics in a dialog with two tabs: a paged audit log that can be filtered,
 * and a list of providers to verify. Both tabs draw on VERIFIABLE_PROVIDERS, built once when the
 * module loads. The log tab keeps its filter and page and has useProviderLogs fetch the matching
 * entries. Each verification row runs its own check and keeps its own result, so one failure does
 * not touch the others.
 */
import { Activity, ChevronLeft, ChevronRight, CircleCheck, ShieldCheck, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  cx,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Spinner,
  Tabs,
  TabsList,
  TabsPanel,
  TabsTab,
  Text,
} from '../../kit';
import { SettingsSection } from '../../kit/SettingsPanel';
import { StatePanel } from '../../kit/States';
import { AI_PROVIDERS } from '../../shared/aiProviders';
import { errorText } from '../../shared/errorText';
import { PROVIDERS } from '../models/providers';
import styles from './AISettings.module.css';
import { useProviderLogs, useVerifyProvider } from './diagnosticsApi';

/**
 * Filters and maps in one step: a provider without diagnostics gives an empty array and
 * disappears, the others give one entry. Adding diagnostics to a provider's record is enough to
 * make it appear in the filter and in the verification tab.
 */
const VERIFIABLE_PROVIDERS = AI_PROVIDERS.flatMap((value) => {
  const { diagnostics } = PROVIDERS[value];
  // The spread brings in the label, which the filter shows, and the name, which heads the
  // verification row.
  return diagnostics ? [{ value, ...diagnostics }] : [];
});
/**
 * The value "all" exists only in this select; it is turned into undefined before the logs are
 * requested.
 */
const FILTERS = [{ value: 'all', label: 'All Providers' }, ...VERIFIABLE_PROVIDERS];
/**
 * The order must match the cells written out in each row below. The length also sets the width of
 * the "No logs found." cell, here 7 columns.
 */
const COLUMNS = ['Time', 'Provider', 'Model', 'Status', 'Latency', 'Tokens', 'Cost'];
/**
 * A status that is not listed gives undefined, so its badge still shows the text, just without a
 * colour of its own.
 */
const STATUS_STYLES = new Map([
  ['success', styles.success],
  ['error', styles.error],
  ['throttled', styles.throttled],
]);

/**
 * The filter and the pager stay on the screen while loading and after an error, so the user can
 * move on to another selection. An error takes precedence over data: the table is hidden even if
 * earlier rows are still held.
 */
function ProviderAuditLogs() {
  const [filter, setFilter] = useState('all');
  // Pages count from 1, which is also where the Previous button stops.
  const [page, setPage] = useState(1);
  // Filter and page are the hook's input, so changing either one asks for other entries; nothing
  // here starts a load by hand.
  const { data, error, refetch } = useProviderLogs({
    provider: filter === 'all' ? undefined : filter,
    page,
    pageSize: 10,
  });
  // Until an answer has come there is one page, which holds back both pager buttons, as 1 <= 1 and
  // 1 >= 1. On page 2 of 3 both are free.
  const pages = data?.pages ?? 1;
  const select = (
    <Select
      options={FILTERS}
      value={filter}
      onValueChange={(value) => {
        setFilter(value);
        // A narrower filter can have fewer pages: page 7 of all providers may not exist for one of
        // them. React applies both updates in one render, so the new filter is not requested with
        // the old page.
        setPage(1);
      }}
    >
      <SelectTrigger aria-label="Filter by Provider" className={styles.filter}>
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {FILTERS.map(({ value, label }) => (
          <SelectItem key={value} value={value}>
            {label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );

  return (
    <SettingsSection className={styles.tab} title="Provider Audit Logs" actions={select}>
      {error && (
        <StatePanel
          state="failed"
          text={`Error loading logs: ${errorText(error, 'Unknown error')}`}
          onRetry={refetch}
        />
      )}
      {!error && !data && <StatePanel state="loading" />}
      {!error && data && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
        <section className={styles.logs} aria-label="Log entries" tabIndex={0}>
          <table>
            <thead>
              <tr>
                {COLUMNS.map((column) => (
                  <th key={column}>{column}</th>
                ))}
              </tr>
            </thead>
            <tbody>
              {data.rows?.length === 0 && (
                <tr>
                  <td colSpan={COLUMNS.length}>No logs found.</td>
                </tr>
              )}
              {data.rows?.map(({ id, time, provider, model, status, latency, tokens, cost }) => (
                <tr key={id}>
                  <td>{time}</td>
                  <td className={styles.provider}>{provider}</td>
                  <td>{model}</td>
                  <td>
                    <span className={cx(styles.badge, STATUS_STYLES.get(status))}>{status}</span>
                  </td>
                  <td>{latency}</td>
                  <td>{tokens}</td>
                  <td>{cost}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </section>
      )}
      <div className={styles.pager}>
        <Button variant="outline" size="sm" busy={page <= 1} onClick={() => setPage(page - 1)}>
          <ChevronLeft aria-hidden />
          Previous
        </Button>
        Page {page} of {pages}
        <Button variant="outline" size="sm" busy={page >= pages} onClick={() => setPage(page + 1)}>
          Next
          <ChevronRight aria-hidden />
        </Button>
      </div>
    </SettingsSection>
  );
}

/**
 * A row starts with no result and a plain Verify button. After a success the button offers to
 * verify again, and after a failure it reads Verify once more.
 */
function VerificationRow({ provider, name }: { provider: string; name: string }) {
  // Called per row, so isPending belongs to this provider alone and several checks can run side by
  // side.
  const { mutate, isPending } = useVerifyProvider();
  // The mutation forgets its result when it runs again, but the row shows the last one until the next has come.
  const [{ data, error }, setResult] = useState<{ data?: { latency_ms: number }; error?: Error }>({});
  // Replaces the whole result, so "Verified" and "Failed" cannot show together. If a check that
  // gave 120 ms is run again and fails, the state becomes just the error and the latency line
  // goes.
  const verify = () => mutate(provider, { onSettled: (data, error) => setResult(error ? { error } : { data }) });
  return (
    <section className={styles.card} aria-label={name}>
      <div className={styles.cardTitle}>
        <h4>{name}</h4>
        {data && <span className={cx(styles.badge, styles.success)}>Verified</span>}
        {error && <span className={cx(styles.badge, styles.error)}>Failed</span>}
        <Button size="sm" variant={data ? 'outline' : 'default'} busy={isPending} onClick={verify}>
          {isPending && <Spinner size="sm" />}
          {isPending ? 'Verifying...' : data ? 'Re-verify' : 'Verify'}
        </Button>
      </div>
      {data && (
        <Text type="success" role="status" className={styles.marked}>
          <CircleCheck aria-hidden />
          Configuration valid. Latency: {data.latency_ms}ms
        </Text>
      )}
      {error && (
        <Text type="danger" role="alert" className={styles.marked}>
          <TriangleAlert aria-hidden />
          {errorText(error, 'Failed to verify provider')}
        </Text>
      )}
    </section>
  );
}

/**
 * Holds no results itself. They live in the rows and are lost when a row is unmounted.
 */
function ProviderVerification() {
  return (
    <SettingsSection
      className={styles.tab}
      title={
        <span className={styles.marked}>
          <ShieldCheck aria-hidden />
          Provider Verification
        </span>
      }
      description="Verify connectivity and configuration for your AI providers."
    >
      <div className={styles.cards}>
        {VERIFIABLE_PROVIDERS.map(({ value, name }) => (
          <VerificationRow key={value} provider={value} name={name} />
        ))}
      </div>
    </SettingsSection>
  );
}

/**
 * Whether it is open is decided by the caller: closing only reports the wish through onOpenChange,
 * and the dialog stays until the open prop changes. The chosen tab is left to Tabs, which starts
 * with the logs.
 */
export function ProviderDiagnosticsDialog(props: { open: boolean; onOpenChange: (open: boolean) => void }) {
  return (
    <Dialog open={props.open} onOpenChange={(open) => props.onOpenChange(open)}>
      <DialogContent size="xl" className={styles.dialog}>
        <DialogHeader className={styles.dialogHeader}>
          <DialogTitle className={styles.marked}>
            <Activity aria-hidden />
            AI Provider Settings & Observability
          </DialogTitle>
          <DialogDescription>Monitor health and audit logs for configured AI providers.</DialogDescription>
        </DialogHeader>
        <Tabs defaultValue="logs" className={styles.tabs}>
          <TabsList>
            <TabsTab value="logs">Audit Logs</TabsTab>
            <TabsTab value="health">Verification & Health</TabsTab>
          </TabsList>
          <TabsPanel value="logs">
            <ProviderAuditLogs />
          </TabsPanel>
          <TabsPanel value="health">
            <ProviderVerification />
          </TabsPanel>
        </Tabs>
      </DialogContent>
    </Dialog>
  );
}
