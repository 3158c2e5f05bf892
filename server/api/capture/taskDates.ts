import { casual, type ParsedResult, ParsingComponents } from 'chrono-node/en';
import { dayKeyOf, MS_PER_DAY, toWallTime, wallDay } from '../../../src/database/engine/dates/calendar';
import type { Zone } from '../../../src/shared/databaseTypes';
import type { Sentence } from './Sentence';
import type { TaskRepeat } from './taskReading';
import { DAY, firstDayTest } from './taskRepeats';

// All times here are wall times: the parser works on the user's clock as if that showed UTC.
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const PARTS_OF_DAY = { morning: 9 * HOUR, afternoon: 15 * HOUR, evening: 18 * HOUR, night: 20 * HOUR };

const MORNING_TASKS = /\b(?:wake|get up|alarm|breakfast)\b/i;
const EVENING_TASKS = /\b(?:dinner|supper|drinks|party|movie|concert|book (?:a )?table)\b/i;

const midnightOf = (wallTime: number) => Math.floor(wallTime / MS_PER_DAY) * MS_PER_DAY;
const clockText = (timeOfDay: number) =>
  new Date(timeOfDay).toLocaleTimeString('en-US', { timeZone: 'UTC', timeStyle: 'short' }).replace(/\s/, ' ');
const dayText = (day: number) =>
  new Date(day).toLocaleDateString('en-US', { timeZone: 'UTC', weekday: 'long', month: 'long', day: 'numeric' });

const INTRODUCED = /\b(?:on|by|due|before|until)\s+$/i;

/** "On Saturday" says when more surely than the "Sunday" of "a Sunday roast". */
const isIntroducedAsDue = ({ text, index }: ParsedResult, sentence: string) =>
  /^(?:on|today|tonight|tomorrow)\b/i.test(text) || INTRODUCED.test(sentence.slice(0, index));

/** Whether a find begins a list, as in "8am and 8pm". Only it can be used, so the whole list stays in the title. */
const beginsList = ({ text, index }: ParsedResult, others: ParsedResult[], sentence: string) =>
  others.some((other) => /^,? (?:and|or) $/i.test(sentence.slice(index + text.length, other.index)));

const endsList = (find: ParsedResult, others: ParsedResult[], sentence: string) =>
  others.some((other) => beginsList(other, [find], sentence));

/** "At 8 and 20": the second time is too short to be found by itself. */
const BARE_TIME_AFTER = /^,? (?:and|or) \d\d?(?::\d\d)?(?=\s*(?:$|[,.\u{E000}]|(?:on|today|tonight|tomorrow)\b))/iu;
const isFollowedByTime = ({ text, index, start }: ParsedResult, sentence: string) =>
  start.isCertain('hour') && BARE_TIME_AFTER.test(sentence.slice(index + text.length));

/** "The 1st and 15th of April": the first number is no date by itself. */
const followsDate = ({ index }: ParsedResult, sentence: string) =>
  /\d(?:st|nd|rd|th) (?:and|or|&) (?:the )?$/i.test(sentence.slice(0, index));

const WORD_AFTER_DATE =
  /^ (?!(?:on|at|in|by|before|after|from|to|until|till|for|and|or|with|this|next|today|tonight|tomorrow)\b)[a-z]/i;

/** The beginning of a name like "Saturday Night Live". */
const isNamePart = (text: string, after: string) =>
  /^[A-Z][a-z]+day (?:Morning|Afternoon|Evening|Night)$/.test(text) && /^ [A-Z]/.test(after);

const AFTER = /\b(?:(?:right|just|shortly|soon|any ?time|some ?time) )?after $/i;

/**
 * Whether a find tells one thing from others, as in "the 3pm meeting" or "notes for Monday lunch", or follows a first
 * "after", as in "after 5pm call Bo" or "after 3pm class call Bo". The title makes no sense without it.
 */
function isDescription({ text, index }: ParsedResult, sentence: string): boolean {
  const after = sentence.slice(index + text.length);
  if (isNamePart(text, after)) return true;
  if (AFTER.exec(sentence.slice(0, index))?.index === 0) return WORD_AFTER_DATE.test(after);
  return (
    /^(?:\d|(?:mon|tues|wednes|thurs|fri|satur|sun)day\b)/i.test(text) &&
    /\b(?:the|my|our|your|his|her|their|for) $/i.test(sentence.slice(0, index)) &&
    WORD_AFTER_DATE.test(after)
  );
}

const isMonth = ({ start }: ParsedResult) => start.isCertain('month') && !start.isCertain('day');

const THING_FROM =
  '\\b(?:photos?|pictures?|pics|videos?|recordings?|notes|slides|e-?mails?|messages?|receipts?|leftovers) from ';
/** "Photos from Sunday" were taken then. */
const AFTER_THING = new RegExp(`${THING_FROM}$`, 'i');
const PART_OF_DAY = '(?:morning|afternoon|evening|night)';
const DAY_OF_THING = new RegExp(
  [
    `(?<=${THING_FROM})(?:(?:last|this) )?(?:yesterday|today|${DAY}|${PART_OF_DAY}|week|weekend|month)\\b`,
    `(?: ${PART_OF_DAY}\\b)?(?:(?: to | and | & | ?[-–] ?)${DAY}\\b)?`,
  ].join(''),
  'gi',
);

/** Whether "after" before a find says when, unlike that of "clean up after 5pm drinks". */
const canFollowAfter = ({ text, index, start }: ParsedResult, sentence: string) =>
  /^(?:\d|noon|midnight)/i.test(text) &&
  start.isCertain('hour') &&
  !WORD_AFTER_DATE.test(sentence.slice(index + text.length));

/**
 * Takes a find along with the "in" of "in March", the "to" of "move it to Friday" or the "after" of "after 5pm", but not
 * the "in" of "check in".
 */
function takeFind(sentence: Sentence, find: ParsedResult): void {
  const { text, index } = find;
  const before = sentence.text.slice(0, index);
  const pattern = isMonth(find) ? /\bin $/i : /(?<=\b(?:move|postpone|push|reschedule) .*)\bto $/i;
  const lead = pattern.exec(before) ?? (canFollowAfter(find, sentence.text) ? AFTER.exec(before) : null);
  const length = lead?.[0].length ?? 0;
  sentence.takeAt(index - length, length + text.length);
}

/** "5/1" is the first of May to some and the fifth of January to others. */
function hasOpenOrder(text: string): boolean {
  const [, first, second] = /\b(\d\d?)\/(\d\d?)\b/.exec(text) ?? [];
  return Number(first) !== Number(second) && Number(first) <= 12 && Number(second) <= 12;
}

/** Whether a find names a time for the task, unlike "sun cream", "a 30 min video" or "Friday's notes". */
function isAboutTheTask({ text, index }: ParsedResult, sentence: string): boolean {
  const before = sentence.slice(0, index);
  const after = sentence.slice(index + text.length);
  const isIntroduced = /(?:\b(?:on|by|in|in the|at|due|before|until|this|next)|\u{E000})\s+$/iu.test(before);
  if (/\b(?:beginning|start|middle) of (?:the )?$/i.test(before) || AFTER_THING.test(before)) return false;
  // "An hour after" counts from something else, and not from now.
  if (/^['’]s\b/.test(after) || /^now$|\b(?:ago|before|after)$|^(?:last|past|yesterday)\b/i.test(text)) return false;
  if (/\b(?:sec|second|min|minute|hr|hour|day|week|month|year)s?\b|\d[hmsdwy]\b/i.test(text)) {
    return /\b(?:in|within|after|next|this|from now|later)\b/i.test(text);
  }
  if (/^\d+ ?(?:to|-) ?\d+$/.test(text)) return /\b(?:from|at|today|tomorrow|\w+day)\s+$/i.test(before);
  const isOrdinaryWord =
    /^(?:sun|sat|wed|mon|may|mar|march|april|june|august|morning|afternoon|evening|night|\d+\/\d+)\W*$/i;
  return isIntroduced || /^ (?:and|or|&) (?:mon|tue|wed|thu|fri|sat|sun)/i.test(after) || !isOrdinaryWord.test(text);
}

/** Takes "on the 15th": the next day with that number, today included. */
function takeDayOfMonth(sentence: Sentence, today: number, lead = 'on|by|due|before|until'): number | null {
  const pattern = new RegExp(
    String.raw`\b(?:${lead}) (?:the )?([1-9]|[12]\d|3[01])(?:st|nd|rd|th)(?: of(?: the month)?)?(?=\s*(?:$|[,.(\u{E000}]|(?:at|to|and(?! (?:the )?\d)|in the|until|starting)\b))`,
    'iu',
  );
  const date = Number(sentence.take(pattern)?.[1]);
  if (!date) return null;
  let day = today;
  while (new Date(day).getUTCDate() !== date) day += MS_PER_DAY;
  return day;
}

function takeEndOfMonth(sentence: Sentence, today: number): number | null {
  if (!sentence.take(/(?<!\b(?:every|each) )\b(?:end|last day) of (?:the |this )?month\b/i)) return null;
  return wallDay(new Date(today).getUTCFullYear(), new Date(today).getUTCMonth() + 2, 0);
}

const ZONE_ABBREVIATION = /\b(?:[A-Z]{2,3}T|[ECMP]T|[Uu][Tt][Cc]|[Gg][Mm][Tt]|[ecmp][sd]t|ces?t)\b/;

interface Clock {
  now: number;
  zone: Zone;
}

/** Two months after December 30, the parser is at March 2. Then it is the last day of February. */
function stayInMonth({ start }: ParsedResult, wallNow: number): void {
  if (!(start instanceof ParsingComponents) || !start.tags().has('result/relativeDate')) return;
  if (start.isCertain('day') || new Date(wallNow).getUTCDate() - (start.get('day') ?? 0) < 25) return;
  const last = new Date(wallDay(start.get('year') ?? 0, start.get('month') ?? 0, 0));
  start
    .assign('year', last.getUTCFullYear())
    .assign('month', last.getUTCMonth() + 1)
    .imply('day', last.getUTCDate());
}

/** Of "photos from Sunday tomorrow", the parser would make one date, so it does not see the Sunday. */
function findDates(text: string, wallNow: number): ParsedResult[] {
  const seen = text.replace(DAY_OF_THING, (words) => '\u{E000}'.repeat(words.length));
  const finds = casual.parse(seen, { instant: new Date(wallNow), timezone: 0 }, { forwardDate: true });
  for (const find of finds) stayInMonth(find, wallNow);
  return finds;
}

const namesDay = ({ start }: ParsedResult) =>
  (['day', 'weekday', 'month'] as const).some((part) => start.isCertain(part));

/** "The 24th, a Tuesday" is one day. */
function namesOtherDay({ start }: ParsedResult, day: number): boolean {
  if (start.isCertain('day')) return midnightOf(start.date().getTime()) !== day;
  return start.isCertain('weekday') && start.get('weekday') !== new Date(day).getUTCDay();
}

/** Takes "until March 1" from a repeating task, and gives that day as YYYY-MM-DD. */
export function takeLastDay(sentence: Sentence, wallNow: number): string | null {
  const dayOfMonth = takeDayOfMonth(sentence, midnightOf(wallNow), 'until|till');
  if (dayOfMonth !== null) return dayKeyOf(dayOfMonth);
  const lead = /\b(?:until|till) /i.exec(sentence.text);
  if (!lead) return null;
  const [find] = findDates(sentence.text.slice(lead.index + lead[0].length).replace(/ at \d.*/i, ''), wallNow);
  if (find?.index !== 0 || !namesDay(find)) return null;
  sentence.takeAt(lead.index, lead[0].length + find.text.length);
  return dayKeyOf(find.start.date().getTime());
}

const US_ZONES = { eastern: 'New_York', central: 'Chicago', mountain: 'Denver', pacific: 'Los_Angeles' };

/** Takes "Tokyo time" after a time of day. */
export function takeZone(sentence: Sentence): Zone | null {
  const match = /(?<=(?:\d|[ap]\.?m\.?|noon) )([a-z]+(?: [a-z]+)?) time\b/i.exec(sentence.text);
  if (!match?.[1]) return null;
  const place = match[1].toLowerCase().replace(' ', '_');
  const city = Object.entries(US_ZONES).find(([region]) => region === place)?.[1] ?? place;
  const name = Intl.supportedValuesOf('timeZone').find((zone) => zone.toLowerCase().endsWith(`/${city.toLowerCase()}`));
  if (!name) return null;
  sentence.takeAt(match.index, match[0].length);
  return { name };
}

/** The time of day that the finds name, and the guess that was needed for it. */
function readTimeOfDay(
  finds: ParsedResult[],
  task: string,
  day: number | null,
  wallNow: number,
  guesses: string[],
): number | null {
  const words = finds.map(({ text }) => text.toLowerCase()).join(' ');
  const part = Object.entries(PARTS_OF_DAY).find(([name]) => words.includes(name) && !words.includes('midnight'));
  const timed = finds.find(({ start }) => start.isCertain('hour'));
  if (!timed) {
    if (part) guesses.push(`The ${part[0]} was taken as ${clockText(part[1])}.`);
    return part?.[1] ?? null;
  }
  const hour = timed.start.get('hour') ?? 0;
  const time = hour * HOUR + (timed.start.get('minute') ?? 0) * MINUTE;
  const isOpen = hour >= 1 && hour <= 11 && !/\d ?[ap]\.?m?\b|\b0\d[:.]/i.test(timed.text);
  if (!isOpen) return time;
  if (part) return part[0] === 'morning' ? time : time + 12 * HOUR;
  // Nobody means 5 in the morning by "at 5", nor a morning that is over.
  const today = midnightOf(wallNow);
  const isPastToday = day === today && today + time <= wallNow;
  const isLate = isPastToday || EVENING_TASKS.test(task) || (hour <= 6 && !MORNING_TASKS.test(task));
  const chosen = isLate ? time + 12 * HOUR : time;
  guesses.push(`No AM or PM was given, so ${clockText(chosen)} is assumed.`);
  return chosen;
}

/** "Every 1st of the month starting in May": the first day from then on that fits. A month that has begun counts as now. */
function firstDayOfSeries({ start }: ParsedResult, today: number, fits: (day: Date) => boolean): number {
  const isThisMonth = !start.isCertain('year') && start.get('month') === new Date(today).getUTCMonth() + 1;
  let day = isThisMonth ? today : midnightOf(start.date().getTime());
  while (!fits(new Date(day))) day += MS_PER_DAY;
  return day;
}

/** Takes the words that say when a task is due, and gives that wall time. Each guess is added to `guesses`. */
export function takeDue(
  sentence: Sentence,
  repeat: TaskRepeat | null,
  { now, zone }: Clock,
  guesses: string[],
): number | null {
  const wallNow = toWallTime(now, zone);
  const today = midnightOf(wallNow);
  const wholeText = sentence.text;
  const dayOfMonth = takeDayOfMonth(sentence, today);
  let day = dayOfMonth ?? takeEndOfMonth(sentence, today);
  const finds = findDates(sentence.text, wallNow).filter((find) => isAboutTheTask(find, sentence.text));
  const days = finds.filter((find) => /tonight|week|month|year/i.test(find.text) || namesDay(find));
  const timed =
    finds.find(({ start }) => start.isCertain('hour')) ??
    finds.find(({ text }) => /morning|afternoon|evening|night/i.test(text));
  const named =
    days.find((find) => isIntroducedAsDue(find, sentence.text)) ?? days.find((find) => find === timed) ?? days[0];
  // "In an hour" and "Friday at 5pm" have a day of their own, which no other may replace.
  const isOwnDay = timed && named && namesDay(timed) && namesOtherDay(named, midnightOf(timed.start.date().getTime()));
  const dated = isOwnDay ? timed : named;
  // Of "tomorrow" and "on the 15th", the second goes back into the title.
  const isOtherDay = day !== null && !repeat && dated !== undefined && namesOtherDay(dated, day);
  if (isOtherDay) {
    sentence.text = wholeText;
    day = null;
  }
  const used = finds.filter((find) => find === dated || find === timed);
  const unused = finds.filter((find) => !used.includes(find));
  const { text } = sentence;
  const namesSeveral =
    isOtherDay || unused.length > 0 || used.some((find) => isFollowedByTime(find, text) || followsDate(find, text));
  for (const find of used) {
    const staysInTitle =
      beginsList(find, finds, text) ||
      endsList(find, finds, text) ||
      isFollowedByTime(find, text) ||
      followsDate(find, text) ||
      isDescription(find, text);
    if (!staysInTitle) takeFind(sentence, find);
  }
  const chosen = dated ?? timed;
  if (chosen && namesSeveral) guesses.push(`Several dates were named; "${chosen.text}" is used.`);
  if (timed?.end?.isCertain('hour')) guesses.push('Only the start time is set, and the end is left out.');

  if (timed?.tags().has('result/relativeDateAndTime')) {
    // "In two hours" counts real hours, also across a clock change.
    return toWallTime(now + timed.start.date().getTime() - wallNow, zone);
  }
  const mayBegin =
    repeat && dayOfMonth !== null
      ? (date: Date) => date.getUTCDate() === new Date(dayOfMonth).getUTCDate()
      : firstDayTest(repeat);
  if (timed && ZONE_ABBREVIATION.test(timed.text)) {
    const { start } = timed;
    const dayThere = wallDay(start.get('year') ?? 0, start.get('month') ?? 0, start.get('day') ?? 0);
    let dueDay = day ?? (dated && dated !== timed ? midnightOf(dated.start.date().getTime()) : dayThere);
    while (mayBegin?.(new Date(dueDay)) === false) dueDay += MS_PER_DAY;
    return toWallTime(start.date().getTime() + dueDay - dayThere, zone);
  }
  const isFirstMonth = dated && isMonth(dated) && /\bstarting (?:in )?$/i.test(text.slice(0, dated.index));
  if (isFirstMonth && mayBegin) day = firstDayOfSeries(dated, today, mayBegin);
  if (dated) day ??= midnightOf(dated.start.date().getTime());
  const isVague = (text: string) => /\bnext\b|^(?!.*(?:day|\d|tomorrow|tonight))/i.test(text) || hasOpenOrder(text);
  const lastDay = dated?.end && midnightOf(dated.end.date().getTime());
  if (dated && day !== null && (isVague(dated.text) || (lastDay && lastDay > day + (timed ? MS_PER_DAY : 0)))) {
    guesses.push(`"${dated.text}" was taken as ${dayText(day)}.`);
  }

  let time = readTimeOfDay(used, sentence.text, day, wallNow, guesses);
  if (time === null && day === null && !repeat) return null;
  if (time === null) {
    const fallbacks = day === today ? [9 * HOUR, 17 * HOUR] : [9 * HOUR];
    time = fallbacks.find((fallback) => day !== today || today + fallback > wallNow) ?? MS_PER_DAY - MINUTE;
    guesses.push(`No time was given, so ${clockText(time)} is assumed.`);
  }
  if (day !== null) {
    if (day + time < wallNow) guesses.push('This time has already passed.');
    return day + time;
  }
  day = today;
  while (day + time <= wallNow || mayBegin?.(new Date(day)) === false) day += MS_PER_DAY;
  if (day !== today && !mayBegin) guesses.push('No day was given, so tomorrow is assumed.');
  return day + time;
}
