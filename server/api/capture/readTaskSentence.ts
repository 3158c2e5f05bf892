import { fromWallTime, toWallTime } from '../../../src/database/engine/dates/calendar';
import { REMINDER_OFFSETS } from '../../../src/database/engine/dates/dates';
import { REMINDER_OFFSET_MS } from '../../../src/database/engine/dates/reminders';
import type { Zone } from '../../../src/shared/databaseTypes';
import { COUNT, readCount } from './namedDays';
import { Sentence } from './Sentence';
import { takeDates } from './taskDates';
import { MOST_GUESSES, type TaskReading, toDueText } from './taskReading';
import { takeZone } from './taskZones';
import { explainUnreadPhrases } from './unreadPhrases';

const PRIORITIES: ReadonlyArray<[RegExp, TaskReading['priority']]> = [
  [/\b(?:low[ -]priority|priority:? low|not urgent|no rush|p3)\b/i, 'Low'],
  [/\b(?:(?:medium|normal)[ -]priority|priority:? (?:medium|normal)|p2)\b/i, 'Medium'],
  [/\b(?:(?:high|top)[ -]priority|priority:? high|urgent(?:ly)?(?! care)|asap|p1)\b/i, 'High'],
];

const UNIT_MS: Record<string, number> = { min: 60_000, hour: 3_600_000, day: 86_400_000, week: 604_800_000 };

const REMINDER = new RegExp(
  `\\b(?:remind me|(?:with )?a reminder) (${COUNT}|the) (min|hour|day|week)(?:ute)?s? (?:before|earlier|early|ahead)\\b`,
  'i',
);

/** Reads "remind me 30 minutes before" as the nearest lead time that a date offers. */
function readReminder(match: RegExpExecArray, guesses: string[]): TaskReading['reminder'] {
  const [, count = '', unit = ''] = match;
  const wanted = readCount(count) * (UNIT_MS[unit.toLowerCase()] ?? 0);
  const distance = (offset: string) => Math.abs((REMINDER_OFFSET_MS[offset] ?? Number.POSITIVE_INFINITY) - wanted);
  const nearest = REMINDER_OFFSETS.reduce((best, offset) => (distance(offset) < distance(best) ? offset : best));
  if (distance(nearest) > 0)
    guesses.push(`The reminder was set to ${nearest.replace('at_', 'the due ').replaceAll('_', ' ')}.`);
  return nearest;
}

/** Reads a task from plain English by rules, for users without a model. Further lines, or "note: ...", are its notes. */
export function readTaskSentence(text: string, now: number, zone: Zone): TaskReading {
  const notesAt = /\n|(?<=\S.{0,2})\bnotes?:/i.exec(text);
  // The patterns try every way to read a run of blanks.
  const first = text.slice(0, notesAt?.index).trim().replace(/\s+/g, ' ');
  const ambiguities: string[] = [];
  const sentence = new Sentence(first);
  const priority = PRIORITIES.find(([pattern]) => sentence.take(pattern))?.[1];
  const withReminder = sentence.text;
  const reminderWords = sentence.take(REMINDER);
  const namedZone = takeZone(sentence);
  const dates = takeDates(sentence, { now, zone: namedZone ?? zone }, ambiguities);
  const toOwnText = (wallTime: number) =>
    toDueText(namedZone === null ? wallTime : toWallTime(fromWallTime(wallTime, namedZone), zone));
  const reminder = reminderWords && dates ? readReminder(reminderWords, ambiguities) : null;
  // Only a date can have a reminder. Without one, nothing else was taken since, and the words go back into the title.
  if (!dates) sentence.text = withReminder;
  const title = sentence.toTitle() || first;
  return {
    title,
    notes: notesAt && text.slice(notesAt.index + notesAt[0].length).trim(),
    due: dates && toOwnText(dates.due),
    ...(dates?.end && { end: toOwnText(dates.end) }),
    priority,
    reminder,
    repeat: dates?.repeat ?? null,
    ambiguities: [...ambiguities, ...explainUnreadPhrases(title, sentence.otherWords(), dates)].slice(0, MOST_GUESSES),
  };
}
