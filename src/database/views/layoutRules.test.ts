// @vitest-environment happy-dom
import { describe, expect, it } from 'vitest';
import { dayKey, parseDay } from '../engine/layouts/days';
import { buildDependencyEdges } from '../engine/layouts/timeline';
import { property, row } from '../engine/testing';
import { boardMove, boardTargetAfterKey, edgeBeside } from './board/boardDrop';
import { getScrollMetrics, getSwipeSnapTarget, sidewaysDelta, swipeDirection } from './board/boardPaging';
import {
  buildCalendarDays,
  inOrderOfDay,
  periodTitle,
  readCalendarSettings,
  stepPeriod,
} from './calendar/calendarDays';
import { chartFileName } from './chart/requestChartExport';
import { readWidgets } from './dashboard/widgets';
import { buildMarkers, clusterMarkers } from './map/mapMarkers';
import { buildRange, buildTicks, fittingScale, MIN_BAR_WIDTHS, placeSpan } from './timeline/timelineAxis';
import { buildLines, createBarBuilder, planBarDrop, readTimelineSettings } from './timeline/timelineModel';

/**
 * Turns a date into a number of days, so that two dates can be subtracted. A text that doesn't
 * parse becomes NaN, which carries through a sum where null would quietly count as 0.
 */
const day = (text: string) => parseDay(text, 'local') ?? Number.NaN;

describe('a board', () => {
  // The box spans 28 to 361 across and 320 to 620 down. 19 px to its right still snaps to the edge
  // at 361, while 239 px gives null. Above it, the point's own x comes back. The case at 760 leans
  // on the window height that happy-dom supplies.
  it.each([
    ['in the margin beside it', { x: 380, y: 400 }, 361],
    ['far beside it', { x: 600, y: 400 }, null],
    ['above it', { x: 200, y: 130 }, 200],
    ['below it', { x: 200, y: 650 }, null],
    ['below it at the edge of the window, which scrolls', { x: 200, y: 760 }, 200],
  ])('reaches for a card held %s', (_, point, edge) => {
    expect(edgeBeside({ left: 28, right: 361, top: 320, bottom: 620 }, point)).toBe(edge);
  });

  // Each string is spread into one-letter row ids: open holds a, b and c, Running is empty.
  // Running has to stay between the other two for the key test, which steps over it.
  const columns = Object.entries({ open: 'abc', Running: '', __board_no_value__: 'd' }).map(([id, cards]) => ({
    id,
    rows: [...cards].map((card) => ({ id: card })),
  }));
  const toNoValue = { cell: { propertyId: 'status', value: null } };

  // A gap counts the spaces between cards with b still among them: 0 lies before a, 3 after c. Gap
  // 2 is just behind b, so nothing is stored. Sorted columns have no gap to store, which leaves
  // only a change of column to write.
  it.each([
    ['on its own place', 'open', 2, null],
    ['into a blocked column', 'Running', 0, null],
    ['within a sorted column', 'open', null, null],
    ['within its column', 'open', 3, { between: { afterId: 'c', beforeId: null } }],
    ['into another column', '__board_no_value__', 0, { ...toNoValue, between: { afterId: null, beforeId: 'd' } }],
    ['into another sorted column', '__board_no_value__', null, toNoValue],
  ])('stores a drop %s', (_name, columnId, gap, move) => {
    expect(boardMove(columns, 'b', { columnId, gap }, 'status')).toEqual(move);
  });

  it('moves a card by one place for each key, and past a blocked column', () => {
    // With null as the current target, each press starts from b's own place. Down gives gap 3,
    // since gap 2 wouldn't move b. Right lands below d, and left finds no column.
    const press = (x: number, y: number) => boardTargetAfterKey(columns, 'b', null, { x, y }, true);
    expect([press(0, 1), press(0, -1), press(1, 0), press(-1, 0)]).toEqual([
      { columnId: 'open', gap: 3 },
      { columnId: 'open', gap: 0 },
      { columnId: '__board_no_value__', gap: 1 },
      null,
    ]);
  });

  // Pages are 400 px wide and the board scrolls to 800 at most. 40 px in 20 ms is fast enough to
  // turn the page, but in 500 ms it falls back. 80 px is slow too, yet far enough. The last swipe
  // ends at 1000, past the limit, and must settle on 800.
  it.each([
    [400, 40, 20, 800],
    [400, 40, 500, 400],
    [400, -80, 900, 0],
    [800, 200, 100, 800],
  ])('settles from %i after a swipe of %i px in %i ms on %i', (startScrollLeft, travel, elapsedMs, target) => {
    const metrics = getScrollMetrics({ clientWidth: 400, scrollWidth: 1200, scrollLeft: startScrollLeft + travel });
    expect(getSwipeSnapTarget(metrics, { startScrollLeft, travel, elapsedMs })).toBe(target);
  });

  it('leaves vertical gestures to the page', () => {
    expect([swipeDirection(5, 2), swipeDirection(12, 11), swipeDirection(12, 4)]).toEqual([
      'undecided',
      'vertical',
      'horizontal',
    ]);
    // Mode 1 gives the deltas in lines, and 3 lines become 48 px at 16 px each. The pair marks the
    // limit: a vertical part of twice the sideways one still scrolls the board.
    expect([7, 6].map((deltaY) => sidewaysDelta({ deltaX: 3, deltaY, deltaMode: 1 }, 400))).toEqual([0, 48]);
  });
});

// Without weekends a week has five days, so six weeks of a month make 30 instead of 42. March 9 is
// a Sunday and still belongs to the week from Monday, March 3. An agenda begins on the current
// day, and its 9 days become 14.
it.each([
  [{}, '2025-01-31', '2024-12-29', 42, 'January 2025', '2025-02-28'],
  [{ show_weekends: false }, '2025-03-15', '2025-02-24', 30, 'March 2025', '2025-04-15'],
  [
    { calendar_view_mode: 'week', show_weekends: false },
    '2025-03-09',
    '2025-03-03',
    5,
    'Mar 3 - Mar 7, 2025',
    '2025-03-16',
  ],
  [
    { calendar_view_mode: 'agenda', agenda_days: 9 },
    '2025-12-25',
    '2025-12-25',
    14,
    'Dec 25 - Jan 7, 2026',
    '2026-01-08',
  ],
])('a calendar of %o on %s begins on %s', (format, current, first, length, title, next) => {
  const settings = readCalendarSettings(format, []);
  const days = buildCalendarDays(day(current), settings).map(dayKey);
  expect([days[0], days.length, periodTitle(day(current), settings)]).toEqual([first, length, title]);
  // The step starts from the current day, not from the first one shown. A month after January 31
  // is held at February 28 instead of spilling into March.
  expect(dayKey(stepPeriod(day(current), 1, settings))).toBe(next);
});

// A time of midnight is still a time, so rent comes after birthday. The zone is UTC like the
// values, which keeps midnight on June 10 wherever the test runs.
it('lists the rows of a day in the order of their times, below those without one', () => {
  const when = property('when', 'date', { include_time: true, timezone: 'UTC' });
  const rows = Object.entries({ dinner: 'T19:00:00Z', birthday: '', standup: 'T08:30:00Z', rent: 'T00:00:00Z' });
  const events = rows.map(([id, time]) => row(id, { when: { start: `2025-06-10${time}` } }));
  expect(inOrderOfDay(events, when).map(({ id }) => id)).toEqual(['birthday', 'rent', 'standup', 'dinner']);
});

describe('a timeline', () => {
  const schema = [
    property('due', 'date'),
    { ...property('after', 'relation'), property_config: { relation_preset: 'dependency' } },
    { ...property('team', 'select'), property_config: { options: [{ id: 'o1', name: 'Design' }] } },
  ];
  const span = (start: number, end: number) => ({ due: { start: `2025-06-${start}`, end: `2025-06-${end}` } });
  const rows = [
    row('a', span(10, 12)),
    row('b', { due: '2025-06-20', after: ['a'], team: 'o1' }),
    row('undated', { after: ['b'] }),
  ];

  // Nine days off the end would put it on June 3, so it stops at the start, the 10th. Then b
  // follows by the 2 days the end really moved, to the 18th. A start pushed by nine days stops at
  // the 12th; the end stays, and so does b.
  it.each([
    ['move', 2, true, { a: span(12, 14), b: { due: '2025-06-22' } }],
    ['move', 2, false, { a: span(12, 14) }],
    ['resize-end', -9, true, { a: span(10, 10), b: { due: '2025-06-18' } }],
    ['resize-start', 9, true, { a: span(12, 12) }],
    ['move', 0, true, {}],
  ] as const)('stores %s by %i days (dependents follow: %s)', (mode, days, cascade_dependencies, expected) => {
    const settings = readTimelineSettings({ cascade_dependencies }, schema);
    const bars = createBarBuilder(settings)(rows);
    const updates = planBarDrop({ rowId: 'a', mode, days }, bars, buildDependencyEdges(rows, schema), settings);
    expect(Object.fromEntries(updates.map(({ rowId, propertyUpdates }) => [rowId, propertyUpdates]))).toEqual(expected);
  });

  // The end on June 7 is before the start, so the bar is drawn on the 10th alone. Two days are
  // counted from there: the 12th, not the 9th.
  it('pulls an end that lies before the start from where it is drawn', () => {
    const dates = [property('due', 'date'), property('until', 'date')];
    const settings = readTimelineSettings({ start_date_property: 'due', end_date_property: 'until' }, dates);
    const bars = createBarBuilder(settings)([row('a', { due: '2025-06-10', until: '2025-06-07' })]);
    const [update] = planBarDrop({ rowId: 'a', mode: 'resize-end', days: 2 }, bars, [], settings);
    expect(update?.propertyUpdates).toEqual({ until: '2025-06-12' });
  });

  it('names groups after their options and leaves out the bars of collapsed ones', () => {
    // The collapsed group is named by its label, Design, while row b stores the option's id, o1.
    const settings = readTimelineSettings(
      { timeline_group_by_property: 'team', collapsed_timeline_groups: ['Design'] },
      schema,
    );
    const lines = buildLines(createBarBuilder(settings)(rows), settings);
    expect(lines.map((line) => (line.kind === 'group' ? line.label : line.id))).toEqual(['No team', 'a', 'Design']);
  });

  // Each bar gives its left and its width. June 10 to 20 is a range of 10 days: a covers 2 of
  // them, 20 %, and b has no length, so it gets the least width of the scale. A focus on June 17
  // stretches the range to the 24th to stand in its middle, and 10 of 14 days is 71 %.
  it.each([
    ['week', null, 'day', [0, 20, 100, 10], 'Jun 10|Jun 12|Jun 14|Jun 16|Jun 18|Jun 20'],
    ['month', null, 'day', [0, 20, 100, 16], 'Jun 2025'],
    ['day', '2025-06-17', 'day', [0, 14, 71, 6], 'Jun 10|Jun 12|Jun 14|Jun 17|Jun 19|Jun 21|Jun 24'],
    ['month', '2025-06-10', 'week', [50, 16, 56, 16], 'Mar 2025|May 2025|Jul 2025|Sep 2025'],
  ] as const)('lays out its bars and dates by %s around %s', (scale, focus, fitting, percents, labels) => {
    const bars = createBarBuilder(readTimelineSettings({}, schema))(rows);
    const range = buildRange(bars, scale, parseDay(focus, 'local')) ?? { start: 0, days: 0 };
    const places = bars.flatMap((bar) => Object.values(placeSpan(bar, range, MIN_BAR_WIDTHS[scale])));
    expect(places.map(Math.round)).toEqual(percents);
    expect(buildTicks(range, scale).map(({ label }) => label)).toEqual(labels.split('|'));
    expect(fittingScale(range)).toBe(fitting);
  });

  // June 12 begins 2 of 14 days in, at 14.3 %. From June 29, July 1 is only 3.3 % in, so a label
  // for June at the left edge would be too near and has to give way.
  it.each([
    ['day', '2025-06-10', 14, 'Jun 12', '2025-06-12'],
    ['month', '2025-06-10', 180, 'Aug 2025', '2025-08-01'],
    ['month', '2025-06-29', 60, 'Jul 2025', '2025-07-01'],
  ] as const)('marks dates by %s from %s on over %i days where they begin: %s', (scale, from, days, label, begin) => {
    const range = { start: day(from), days };
    const ticks = buildTicks(range, scale);
    expect(ticks.find((tick) => tick.label === label)?.left).toBeCloseTo(((day(begin) - range.start) * 100) / days);
    // No label runs into the next one.
    expect(Math.min(...ticks.slice(1).map(({ left }, index) => left - (ticks[index]?.left ?? 0)))).toBeGreaterThan(9);
  });
});

it('a map spreads places over its canvas, north at the top, and joins those on one spot', () => {
  const places = [
    [50, 7],
    [40, 7],
    [40, 7],
    [45, null],
  ].map(([latitude, longitude]) => ({ latitude, longitude }));
  const rows = [...places, 'Main Street'].map((place, index) => row(String(index), { place }));
  const clusters = clusterMarkers(buildMarkers(rows, property('place', 'place')), { width: 800, height: 500 });
  expect(clusters.map(([{ left, top, label }, ...others]) => [left, top, label, others.length])).toEqual([
    [50, 8, '50, 7', 0],
    [50, 92, '40, 7', 1],
  ]);
});

// One degree is 1 % here, so 40, 41 and 44 stand at 48, 49 and 52. At 800 px the limit of 20 px is
// 2.5 %: the first two merge at 48.5, and 52 stays apart. At 340 px it is 5.9 % and takes in the
// third.
it.each([
  [800, [1, 1, 2, 1]],
  [340, [1, 1, 3]],
])('a map %i pixels wide joins the pins that would cover each other', (width, counts) => {
  const rows = [0, 84, 40, 41, 44].map((longitude) => row(String(longitude), { place: { latitude: 1, longitude } }));
  const clusters = clusterMarkers(buildMarkers(rows, property('place', 'place')), { width, height: 500 });
  expect(clusters.map(({ length }) => length)).toEqual(counts);
});

it('a crowded map shows one count for a town that lies across the edge of a cell', () => {
  // Half the town lands at 48.5 % and half at 49.5 %, on either side of the cell edge at 49. The
  // grid makes two clusters of 150, whose centres are nearer than 6.5 and must be joined
  // afterwards.
  const town = Array.from({ length: 300 }, (_, index) => (index % 2 ? 40.5 : 41.5));
  const rows = [0, 84, ...town].map((longitude, index) => row(String(index), { place: { latitude: 1, longitude } }));
  const clusters = clusterMarkers(buildMarkers(rows, property('place', 'place')), { width: 800, height: 500 });
  expect(clusters.map(({ length }) => length)).toEqual([1, 1, 300]);
});

it('a dashboard drops unknown widgets and completes the others', () => {
  // The chart is third in the input but gets number 0, so dropped entries don't count. Its unknown
  // size falls back to medium.
  expect(
    readWidgets({ dashboard_widgets: [{ type: 'radar' }, null, { type: 'chart', size: 'huge', limit: 2 }] }, []),
  ).toEqual([{ id: 'dashboard-widget-chart-0', type: 'chart', title: 'Chart widget', size: 'medium', limit: 2 }]);
});

it('a chart is exported under a name that every shell accepts', () => {
  expect(['Q3 / Sales!', '売上'].map((name) => chartFileName(name, 'png'))).toEqual(['q3-sales.png', 'chart.png']);
});
