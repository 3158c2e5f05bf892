/*
 * Describes the reports for administrators and checks at run time that a received value is one.
 * The admin and growth reports have zod schemas from which their types are inferred, so check and
 * type cannot drift apart; both share an envelope of literal markers that identify the report. The
 * health report is a handwritten interface with a much looser check. Days and map points are left
 * unknown in the growth report and have schemas of their own, to be applied one element at a time.
 */
import { z } from 'zod';
import { asRecord } from './json';

export const ADMIN_OPERATIONS = 'talvo-mindra-admin-operations';
export const SYSTEM_HEALTH = 'talvo-mindra-system-health';

export const GROWTH_RANGES = { '7d': 7, '30d': 30, '90d': 90 } as const;
export type GrowthRange = keyof typeof GROWTH_RANGES;
/**
 * Repeats the keys of `GROWTH_RANGES`; a range added there must be added here too, or reports that
 * carry it are turned down.
 */
export const growthRange = z.enum(['7d', '30d', '90d']);

/** What marks a report as written for this app and this version of the contract. */
const APP = { schemaVersion: 1, appId: 'talvo_mindra' } as const;
export const ADMIN_REPORT = {
  ...APP,
  section: 'admin',
  source: 'talvo_mindra.profiles + shared.app_memberships',
} as const;
export const GROWTH_REPORT = { ...APP, section: 'growth', source: 'talvo_mindra.app_business_metrics' } as const;

/**
 * Zero passes; -1, 1.5 and null do not.
 */
const count = z.int().min(0);
/** Null where nothing measures it. */
const amount = z.number().min(0).nullable();
const namedAmount = z.object({ name: z.string(), value: amount });

/**
 * Gives a plain shape to spread into `z.object`, not a schema. `Kind` keeps the literal types, so
 * a parsed admin report has the section "admin" and not a union of both sections.
 */
const envelope = <Kind extends typeof ADMIN_REPORT | typeof GROWTH_REPORT>(kind: Kind) => ({
  schemaVersion: z.literal(APP.schemaVersion),
  appId: z.literal(APP.appId),
  section: z.literal<Kind['section']>(kind.section),
  source: z.literal<Kind['source']>(kind.source),
  generatedAt: z.string().refine((text) => !Number.isNaN(Date.parse(text))),
});

/**
 * The two `z.null()` totals accept nothing but null: even a 0 there makes the whole report fail.
 */
const adminReport = z.object({
  ...envelope(ADMIN_REPORT),
  totals: z.object({
    profiles: count,
    activeMemberships: count,
    operators: count,
    paidSubscriptions: z.null(),
    complimentaryAccess: z.null(),
  }),
});

const growthReport = z.object({
  ...envelope(GROWTH_REPORT),
  range: growthRange,
  eventCount: count,
  instrumentationAvailable: z.boolean(),
  truncated: z.boolean(),
  // Whoever draws days and points skips the ones that it cannot read.
  chartData: z.array(z.unknown()),
  mapPoints: z.array(z.unknown()),
  funnelStages: z.array(namedAmount.extend({ pct: amount })),
  topLocations: z.array(namedAmount),
  topCities: z.array(namedAmount),
  utmPerformance: z.array(z.object({ source: z.string(), land: amount, signup: amount, rate: amount })),
  totals: z.object({ traffic: amount, signups: amount, activation: amount, revenue: amount }),
});

/**
 * An unusable number becomes null and the day is kept, so a traffic of -3 reads as null. A day
 * without a text as its date still fails.
 */
export const growthDay = z.object({ date: z.string(), traffic: amount.catch(null), signups: amount.catch(null) });
/**
 * Longitude comes first, then latitude: [120, 10] passes, while [10, 120] fails because the second
 * number exceeds 90. A bad type or name only falls back to empty text.
 */
export const growthMapPoint = z.object({
  coordinates: z.tuple([z.number().min(-180).max(180), z.number().min(-90).max(90)]),
  type: z.string().catch(''),
  name: z.string().catch(''),
});

export type AdminReport = z.infer<typeof adminReport>;
export type GrowthReport = z.infer<typeof growthReport>;
export type GrowthDay = z.infer<typeof growthDay>;
export type GrowthMapPoint = z.infer<typeof growthMapPoint>;

export interface AdminUserEntry {
  id: string;
  email?: string | null;
  full_name?: string | null;
  username?: string | null;
  avatar_url?: string | null;
  created_at: string;
  role: string;
  /** "owner" marks the app's owner. */
  membership_role?: string;
}

export interface DependencyProbe {
  configured?: boolean;
  /** "healthy", "unconfigured", or any other text for a failure. */
  status: string;
  message?: string;
}

export interface CoverageSignal {
  status: string;
  detail?: string;
  observedAt?: string;
  expiresAt?: string;
}

export interface Coverage {
  status: string;
  checkedAt?: string;
  evidenceError?: string;
  signals?: Record<string, CoverageSignal | null>;
}

export interface SystemHealthReport {
  status?: string;
  app: {
    status?: string;
    vitals: Partial<Record<'users' | 'blocks' | 'sessions', number | null>>;
    latency: { current?: number; history?: { recorded_at: string; metric_value: number }[] };
  };
  sentry: DependencyProbe & { unresolvedCount?: number | null };
  infra: DependencyProbe & { cpu?: number | null };
  /** The ratios are those of the last 24 hours, 7 days and 30 days. */
  uptime: DependencyProbe & { ratios?: (number | string | null)[] };
  coverage?: Coverage;
}

/**
 * Only the success of the parse is used and its output is dropped, so the caller keeps the
 * original value, including any fields that the schema does not know.
 */
export const isAdminReport = (value: unknown): value is AdminReport => adminReport.safeParse(value).success;
export const isGrowthReport = (value: unknown): value is GrowthReport => growthReport.safeParse(value).success;

/**
 * Looks only for `vitals`, `latency` and a non-empty status on each of the three probes. Numbers,
 * history and `coverage` go unchecked, so readers must allow for them being absent or odd.
 */
export function isHealthReport(value: unknown): value is SystemHealthReport {
  const { app, sentry, infra, uptime } = asRecord(value);
  const { vitals, latency } = asRecord(app);
  return Boolean(vitals && latency) && [sentry, infra, uptime].every((probe) => asRecord(probe).status);
}
