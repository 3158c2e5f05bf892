// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { ADMIN_REPORT, GROWTH_REPORT, isAdminReport, isGrowthReport, isHealthReport } from '../shared/adminReports';
import { PRESETS_KEY } from '../shared/promptOverrides';
import { zoomView } from './growth/mapView';
import { CoverageSection } from './health/CoverageSection';
import { parseEvidenceDeadline } from './health/healthRules';
import {
  addRoute,
  duplicatePreset,
  findChanges,
  renameRoute,
  seedDefaultPresets,
  withChanges,
} from './prompts/promptEdits';
import { createUserSearch } from './users/userSearch';

// Runs after a failed test too, so a fake clock does not reach the next one.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Also the start of the fake clock and the second from which the deadlines below are measured, so
 * those must stay in the same minute.
 */
const generatedAt = '2026-01-01T00:00:00Z';
/**
 * The nulls are figures that nobody measures. A case below puts a zero in such a place and expects
 * a refusal.
 */
const counts = { profiles: 1, activeMemberships: 1, operators: 1, paidSubscriptions: null, complimentaryAccess: null };
const admin = { ...ADMIN_REPORT, generatedAt, totals: counts };
const figures = { traffic: 1, signups: 0, activation: null, revenue: null };
const lists = { chartData: [], funnelStages: [], topLocations: [], topCities: [], mapPoints: [], utmPerformance: [] };
const state = { range: '7d', eventCount: 1, instrumentationAvailable: true, truncated: false };
const growth = { ...GROWTH_REPORT, generatedAt, ...state, ...lists, totals: figures };
const probe = { status: 'unconfigured' };
/**
 * Has no `coverage`, and must be accepted like this.
 */
const health = { app: { vitals: {}, latency: {} }, sentry: probe, infra: probe, uptime: probe };

// Apart from the missing reply, each refused case spoils one field of a report that is otherwise
// complete, so the refusal comes from that field. Unreadable map points and chart data are let
// through, while an empty funnel stage is not.
test.each<[string, (value: unknown) => boolean, unknown, boolean]>([
  ['a summary', isAdminReport, admin, true],
  ['a summary of another version', isAdminReport, { ...admin, schemaVersion: 2 }, false],
  ['a summary without a time', isAdminReport, { ...admin, generatedAt: 'soon' }, false],
  ['half a profile', isAdminReport, { ...admin, totals: { ...counts, profiles: 1.5 } }, false],
  ['a zero for what nobody measures', isAdminReport, { ...admin, totals: { ...counts, paidSubscriptions: 0 } }, false],
  ['growth with unreadable points', isGrowthReport, { ...growth, mapPoints: [null], chartData: [7] }, true],
  ['growth with an empty stage', isGrowthReport, { ...growth, funnelStages: [null] }, false],
  ['infinite revenue', isGrowthReport, { ...growth, totals: { ...figures, revenue: 1 / 0 } }, false],
  ['health without coverage', isHealthReport, health, true],
  ['a probe without a status', isHealthReport, { ...health, uptime: { status: '' } }, false],
  ['no reply', isHealthReport, null, false],
])('a report is checked before it is shown: %s', (_, check, reply, isAccepted) => {
  expect(check(reply)).toBe(isAccepted);
});

// With `Z`, a fraction finer than a millisecond is rounded up: 0.5 ms gives 1, and 999.999 ms
// gives 1000, the next second. With the offset written as `+00:00`, the same 0.5 ms gives 0.
test.each([
  ['00.000500Z', 1],
  ['00.123000Z', 123],
  ['00.999999Z', 1000],
  ['00.000500+00:00', 0],
  ['nonsense', Number.NaN],
])('a deadline that ends in %s lies %d ms after the second', (ending, offset) => {
  // `toBe` compares with `Object.is`, so NaN matches NaN in the last case.
  expect(parseEvidenceDeadline(`2026-01-01T00:00:${ending}`) - Date.parse(generatedAt)).toBe(offset);
});

test('evidence turns unverified at its deadline, without another report', () => {
  vi.useFakeTimers({ now: new Date(generatedAt) });
  // One deadline five seconds ahead, one that cannot be read and one that is missing.
  const signals = {
    backup: { status: 'verified', expiresAt: '2026-01-01T00:00:05Z' },
    logs: { status: 'verified', expiresAt: 'never' },
    ai: { status: 'verified' },
  };
  render(<CoverageSection coverage={{ status: 'available', signals }} />);
  const states = () => screen.getAllByText(/^(un)?verified$/).map((badge) => badge.textContent);
  // Stops 1 ms short of the deadline, and the next step reaches it exactly. `act` has React render
  // what the timers changed before the badges are read.
  act(() => vi.advanceTimersByTime(4999));
  expect(states()).toEqual(['unverified', 'verified', 'verified']);
  act(() => vi.advanceTimersByTime(1));
  // Only the second badge has turned. It belongs to `backup`, as no other signal has a readable
  // deadline.
  expect(states()).toEqual(['unverified', 'unverified', 'verified']);
});

test('users are found by any of their three names, and one without any is never listed', () => {
  const entry = { created_at: generatedAt, role: 'user' };
  const find = createUserSearch([
    { ...entry, id: 'a', email: 'ada@example.com', username: 'countess' },
    { ...entry, id: 'b', full_name: 'Bob' },
    { ...entry, id: 'c' },
  ]);
  // An empty search lists everyone with a name, and `UNTE` is found inside `countess` whatever the
  // case. `comcount` would match only if the email and the username were joined into one text.
  const found = ['', 'UNTE', 'bob', 'comcount'].map((search) =>
    find(search)
      .map(({ id }) => id)
      .join(),
  );
  expect(found).toEqual(['a,b', 'a', 'b', '']);
});

test("no edit of the prompts replaces another entry's text", () => {
  const overrides = { a: 'one', 'route.name': 'two' };
  // The first name is taken by another entry; the rest are refused although no entry here uses
  // them.
  for (const name of ['route.name', 'base', PRESETS_KEY, '']) expect(renameRoute(overrides, 'a', name)).toBeNull();
  expect(renameRoute(overrides, 'a', 'b')).toEqual({ b: 'one', 'route.name': 'two' });
  // `route.name` exists already, and adding a route must not replace its text.
  expect(addRoute(overrides)).toEqual(overrides);
  const newest = { ...overrides, a: 'theirs', c: 'new' };
  // The edit removed `route.name` and added `b`, but left `a` alone. Applied to the newest state,
  // it does just that, so `theirs` and the new `c` survive.
  const changes = findChanges(overrides, { a: 'one', b: 'mine' });
  expect(withChanges(newest, changes)).toEqual({ a: 'theirs', b: 'mine', c: 'new' });
  // The copy follows its original directly and is not a default, so the two do not compete.
  expect(duplicatePreset(seedDefaultPresets(), 0).slice(0, 2)).toMatchObject([
    { key: 'polish', default: true },
    { key: 'polish-copy', label: 'Polish (Copy)', default: false },
  ]);
});

test('zooming the map keeps the place under the pointer, within its limits', () => {
  // The pointer is over 400 + 80 = 480 and 300 - 40 = 260. Zoom ends at its limit of 8, so `x`
  // must become 470, as 470 + 80 / 8 is 480 again, and `y` 265.
  const zoomed = zoomView({ x: 400, y: 300, zoom: 1 }, 100, 80, -40);
  expect([zoomed.zoom, zoomed.x + 80 / zoomed.zoom, zoomed.y - 40 / zoomed.zoom]).toEqual([8, 480, 260]);
});
