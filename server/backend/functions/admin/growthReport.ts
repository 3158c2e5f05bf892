/*
 * Turns a period's business events into the figures of the growth report, without reading a
 * database or a clock. `computeGrowth` groups one list several ways: by user for the funnel, by
 * day for the chart, by source for the channels and by place for the rankings. The list must be
 * oldest first, because the activation check takes the first match as the earliest. A null figure
 * means that nothing was measured or that there is nothing to divide by, and it must not turn into
 * a 0.
 */
import {
  type GrowthDay,
  type GrowthMapPoint,
  type GrowthReport,
  growthMapPoint,
} from '../../../../src/shared/adminReports';
import { GROWTH_CONTRACT, GROWTH_EVENTS } from '../../../../src/shared/growthContract';

const DAY_MS = 86_400_000;
const TOP_PLACES = 8;
const { LANDING_PAGE_VIEW, SIGNUP_COMPLETE, SOURCE_IMPORT_SUCCESS, USEFUL_RETRIEVAL, REPEAT_RETRIEVAL } = GROWTH_EVENTS;

export interface BusinessEvent {
  type: string;
  /** Milliseconds since the epoch. */
  time: number;
  /**
   * An event without a user still counts in the totals and the chart, but in no stage of the
   * funnel.
   */
  user: string | null;
  session?: string | null;
  source?: string | null;
  /** Where it happened, when its producer wrote that into the metadata. */
  country?: string | null;
  city?: string | null;
  coordinates?: unknown;
}

export interface GrowthPeriod {
  /** The first day's midnight in UTC. */
  start: number;
  days: number;
  /** The kinds of event that were ever stored. Of any other kind there is no figure, not a zero. */
  measured: ReadonlySet<string>;
}

/**
 * Counts today as one of the days: at day 20,000.6 with `days` 7, the result is the midnight that
 * begins day 19,994.
 */
export const periodStart = (now: Date, days: number) => (Math.floor(now.getTime() / DAY_MS) - days + 1) * DAY_MS;

/**
 * Rounds to one decimal by way of tenths: 1 of 3 gives 333.3, then 333, then 33.3. A whole of 0
 * gives null, which avoids a division by zero.
 */
const percent = (part: number | null, whole: number | null) =>
  part === null || !whole ? null : Math.round((1000 * part) / whole) / 10;

/**
 * Groups keep the order of the events, which the search for a first import needs.
 */
function groupBy<Key>(events: readonly BusinessEvent[], keyOf: (event: BusinessEvent) => Key | null | undefined) {
  const groups = new Map<Key, BusinessEvent[]>();
  for (const event of events) {
    const key = keyOf(event);
    // Spelled out because 0 is a valid key, the first day of the period; a plain test for falsy
    // values would lose that day.
    if (key === null || key === undefined || key === '') continue;
    const group = groups.get(key);
    if (group) group.push(event);
    else groups.set(key, [event]);
  }
  return groups;
}

/** Found something within a week of their first import, and found something again in another session. */
function isActivated(ofUser: readonly BusinessEvent[]): boolean {
  const imported = ofUser.find(({ type }) => type === SOURCE_IMPORT_SUCCESS);
  if (!imported) return false;
  const end = imported.time + GROWTH_CONTRACT.windowDays * DAY_MS;
  const inWindow = ofUser.filter(({ time }) => time >= imported.time && time <= end);
  const first = inWindow.find(({ type }) => type === USEFUL_RETRIEVAL);
  // Only the first useful retrieval is compared. Two events whose session is null count as the
  // same session and so activate nobody.
  return inWindow.some(
    ({ type, session, time }) => first && type === REPEAT_RETRIEVAL && time >= first.time && session !== first.session,
  );
}

/** By the number of people, not of events. */
function topPlaces(events: readonly BusinessEvent[], field: 'country' | 'city') {
  // The set holds each user once, and all events without a user add up to one more person. Equal
  // counts are ordered by name, so the cut after the last place is steady.
  return [...groupBy(events, (event) => event[field])]
    .map(([name, there]) => ({ name, value: new Set(there.map(({ user }) => user)).size }))
    .sort((a, b) => b.value - a.value || a.name.localeCompare(b.name))
    .slice(0, TOP_PLACES);
}

/** One point for each place and kind; signups come last, so that they are drawn on top. */
function mapPointsOf(events: readonly BusinessEvent[]): GrowthMapPoint[] {
  const points = new Map<string, GrowthMapPoint>();
  for (const { type, coordinates, city, country } of events) {
    if (!coordinates) continue;
    const kind = type === SIGNUP_COMPLETE ? 'signup' : 'traffic';
    const { data } = growthMapPoint.safeParse({ coordinates, type: kind, name: city || country });
    // The key joins kind and coordinates, so a later event at the same spot replaces the earlier
    // point. Data that the schema rejects gives no point.
    if (data) points.set(`${kind} ${data.coordinates}`, data);
  }
  return [...points.values()].sort((a, b) => b.type.localeCompare(a.type));
}

type GrowthFigures = Pick<GrowthReport, 'funnelStages' | 'topLocations' | 'topCities' | 'utmPerformance' | 'totals'> & {
  chartData: GrowthDay[];
  mapPoints: GrowthMapPoint[];
};

/** The figures of a period from its events, oldest first. */
export function computeGrowth(
  events: readonly BusinessEvent[],
  { start, days, measured }: GrowthPeriod,
): GrowthFigures {
  const count = (among: readonly BusinessEvent[], kind: string) =>
    measured.has(kind) ? among.filter(({ type }) => type === kind).length : null;
  const acquisition = (among: readonly BusinessEvent[] = []) => ({
    traffic: count(among, LANDING_PAGE_VIEW),
    signups: count(among, SIGNUP_COMPLETE),
  });

  const users = [...groupBy(events, ({ user }) => user).values()];
  // Each stage is counted by itself, without asking for the stage before it, so a later stage can
  // be larger than an earlier one.
  const usersWith = (kind: string) =>
    measured.has(kind) ? users.filter((ofUser) => ofUser.some(({ type }) => type === kind)).length : null;
  const importers = usersWith(SOURCE_IMPORT_SUCCESS);
  const activated = importers === null ? null : users.filter(isActivated).length;
  const stages: [string, number | null][] = [
    ['Active users', users.length],
    ['Imported a source', importers],
    ['Useful retrieval', usersWith(USEFUL_RETRIEVAL)],
    ['Repeat retrieval', usersWith(REPEAT_RETRIEVAL)],
    ['Activated', activated],
  ];

  const byDay = groupBy(events, ({ time }) => Math.floor((time - start) / DAY_MS));
  // Sources that differ only in case become one channel. Events without a source are in no
  // channel, though the totals include them.
  const channels = [...groupBy(events, ({ source }) => source?.toLowerCase())].map(([source, ofChannel]) => {
    const { traffic, signups } = acquisition(ofChannel);
    return { source, land: traffic, signup: signups, rate: percent(signups, traffic) };
  });

  // Activation is a share of importers, the funnel's `pct` a share of active users: with 10 users,
  // 4 importers and 2 activated, they are 50 and 20. Channels without a rate sort as -1, after
  // those with 0.
  return {
    totals: { ...acquisition(events), activation: percent(activated, importers), revenue: null },
    chartData: Array.from({ length: days }, (_, day) => ({
      date: new Date(start + day * DAY_MS).toISOString().slice(0, 10),
      ...acquisition(byDay.get(day)),
    })),
    funnelStages: stages.map(([name, value]) => ({ name, value, pct: percent(value, users.length) })),
    topLocations: topPlaces(events, 'country'),
    topCities: topPlaces(events, 'city'),
    mapPoints: mapPointsOf(events),
    utmPerformance: channels
      .filter(({ land, signup }) => land || signup)
      .sort((a, b) => (b.rate ?? -1) - (a.rate ?? -1) || a.source.localeCompare(b.source)),
  };
}
