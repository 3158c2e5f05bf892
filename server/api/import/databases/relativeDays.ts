/** A date in a title is written out in a CSV, and as "@Today" or "@Last Monday" in the page of the same row. */

const DAY_MS = 86_400_000;
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const NEAR_DAYS = ['Yesterday', 'Today', 'Tomorrow'];
const RELATIVE_DAY = new RegExp(`@(Last |Next )?(${[...NEAR_DAYS, ...WEEKDAYS].join('|')})`, 'g');
const WRITTEN_DAY = /(?<=@)[A-Z][a-z]+ \d{1,2}, \d{4}/g;
const MAX_CANDIDATES = 300;

const writtenDay = new Intl.DateTimeFormat('en-US', { dateStyle: 'long', timeZone: 'UTC' });

export const hasRelativeDay = (title: string): boolean => title.search(RELATIVE_DAY) !== -1;

/** The title with its days written out, if the export was made on `today`. */
export function writeOutDays(title: string, today: number): string {
  return title.replace(RELATIVE_DAY, (_, direction, name) => {
    const ahead = (WEEKDAYS.indexOf(name) - new Date(today).getUTCDay() + 7) % 7;
    const weekdayOffset = direction === 'Last ' ? ahead - 7 : ahead || 7;
    const offset = NEAR_DAYS.includes(name) ? NEAR_DAYS.indexOf(name) - 1 : weekdayOffset;
    return `@${writtenDay.format(today + offset * DAY_MS)}`;
  });
}

/** An export does not say when it was made: it may be any day within a week of one that these titles write out. */
export function possibleExportDays(titles: readonly string[]): number[] {
  const days = titles.flatMap((title) => title.match(WRITTEN_DAY) ?? []).map((day) => Date.parse(`${day} UTC`));
  const near = days.flatMap((day) => Array.from({ length: 15 }, (_, at) => day + (at - 7) * DAY_MS));
  return [...new Set(near.filter(Number.isFinite))].sort((a, b) => b - a).slice(0, MAX_CANDIDATES);
}
