import type { BadgeVariant } from '../../kit/StatusBadge';
import type { Coverage, CoverageSignal, DependencyProbe } from '../../shared/adminReports';

/** The signals that are shown, in order. */
export const COVERAGE_SIGNAL_LABELS = {
  uptime: 'Uptime',
  errors: 'Errors',
  journey: 'Browser journey',
  logs: 'Logs',
  backup: 'Backup',
  restore: 'Restore',
  native: 'Native clients',
  release: 'Release',
  billing: 'Billing',
  ai: 'AI',
  infrastructure: 'Infrastructure',
};

export function probeStatusLabel({ configured, status }: DependencyProbe): { label: string; variant: BadgeVariant } {
  if (configured !== true || status === 'unconfigured') return { label: 'Not configured', variant: 'neutral' };
  return status === 'healthy' ? { label: 'Healthy', variant: 'success' } : { label: 'Probe failed', variant: 'error' };
}

const VARIANTS = new Map<string, BadgeVariant>([
  ['verified', 'success'],
  ['attention', 'error'],
  ['configured', 'warning'],
]);

export const coverageStatusVariant = (status: string): BadgeVariant => VARIANTS.get(status) ?? 'neutral';

/** Rounded up to whole milliseconds, so that nothing expires before its time. */
export function parseEvidenceDeadline(text: string): number {
  return Date.parse(text) + (/\.\d{3}\d*[1-9]\d*Z$/.test(text) ? 1 : 0);
}

const deadlineOf = (signal: CoverageSignal | null) =>
  signal?.status === 'verified' && signal.expiresAt
    ? parseEvidenceDeadline(signal.expiresAt)
    : Number.POSITIVE_INFINITY;

/** A deadline that cannot be read counts as passed. */
export const isExpired = (signal: CoverageSignal, now: number): boolean => !(deadlineOf(signal) > now);

/** When the next verified signal expires; infinite when none will. */
export function nextDeadline(coverage: Coverage | undefined, now: number): number {
  const deadlines = Object.values(coverage?.signals ?? {}).map(deadlineOf);
  return Math.min(...deadlines.filter((deadline) => deadline > now));
}
