import { COUNT, MONTH, NUMBER_WORD, WEEKDAY } from './namedDays';
import { EXCEPTION, PART } from './phrases';
import type { TaskDates } from './taskDates';

const UNIT = '(?:minute|min|hour|hr|h|day|week|month)s?';
const LENGTH = String.raw`(?:\d+(?:[.,]\d+)? ?|(?:the|several|${COUNT}) )${UNIT}(?: and a half)?`;
const HOLIDAY =
  "nye|xmas|easter|thanksgiving|christmas|new year(?:['’]?s)?|\\w+['’]s day|(?:my|his|her|their|\\w+['’]s) birthday";
const TIME_OF_DAY = 'breakfast|lunch(?:time)?|dinner|work|dawn|sunrise|sunset|dusk|bed(?:time)?';
const PERIOD = `(?:(?:the|this|next) )?(?:week|month|year|${MONTH})`;
const SEASON = 'spring|summer|autumn|fall|winter';
/** "Firday" and "wendesday", but none of the other words that end like a weekday. */
const MISSPELLED_DAY = `(?!${WEEKDAY}\\b|(?:some|may|mid|week|work)day)[fmstw][a-z]{2,7}day|2morrow|tonite`;
const CLOSES = '(?=\\s*(?:$|[,.]))';

const UNREAD: ReadonlyArray<[pattern: string, reason: string]> = [
  [
    `(?:every|each) (?:(?:${COUNT}|other) ?)?(?:hour|hr|h|minute|min)s?|hourly(?=\\s*$|[,.]| from)|(?:twice|${COUNT} times|\\d ?x) (?:daily|(?:a|per) day|(?:an|per) hour)`,
    'A task repeats once a day at most',
  ],
  [
    `(?:once|twice|${COUNT} times) (?:a|per) (?:week|month|year)|(?:every|each) (?:\\d\\w+ and \\w+|(?:first|last) \\w+ of (?:the|every|each) (?:month|year)|${SEASON}|half year)`,
    'A task cannot repeat like this',
  ],
  [
    [
      `(?:on|at|by|before|after|until|around) (?:${HOLIDAY}|${TIME_OF_DAY})${CLOSES}`,
      `${LENGTH} (?:before|after|prior to) (?:(?:the|an?|my|our|your|his|her|their|I|we|you|he|she|it|they) )?(?:${HOLIDAY}|\\w+)`,
      `at half (?:\\d\\d?|${NUMBER_WORD})|(?:at|around|by) (?:\\d\\d?(?:ish|[ap]|:[6-9]\\d)|2[4-9]:\\d\\d|1[3-9] ?[ap]m)`,
      `(?:(?:at|by|in|before|until) )?(?:the )?(?:beginning|start|middle|end|(?:first|second|third|last) (?:week|half)) of ${PERIOD}`,
      `${MISSPELLED_DAY}|(?:by|in|this|next|before|until) (?:the )?(?:${SEASON}|new year)${CLOSES}|nye|xmas|\\d+ times${CLOSES}`,
      `(?:mid|early|late)[- ](?:${MONTH}|${PERIOD})${CLOSES}|in (?:20\\d\\d|${COUNT} (?:business|working) days)`,
      `(?:on |by )?(?:${MONTH} \\d\\d?|\\d\\d? ${MONTH}|\\d\\d?/\\d\\d?)${CLOSES}|(?:week|month|${WEEKDAY}) after next|${COUNT} ${WEEKDAY}s from now`,
    ].join('|'),
    'No time could be read from this',
  ],
];

/** What describes a task, as in "Weekly report", or says how often it is due. */
const OFTEN = '(?:daily|(?:bi-?)?weekly|fortnightly|monthly|quarterly|yearly|annual(?:ly)?)';

/** Words of the calendar. Some of them have other meanings, too. */
const DAY_WORD = [
  `(?:(?:good|black|cyber|easter) )?${WEEKDAY}s?`,
  `(?:(?:${COUNT}|easter) )?(?:week|weekend|fortnight|month)s?`,
  `(?!ma[yr])${MONTH}`,
  "(?:christmas|xmas|new year['’]?s?|valentine['’]?s)(?: eve| day)?|easter|thanksgiving|halloween|\\w+['’]?s day",
  '\\d\\d?(?:st|nd|rd|th)|twenty|thirty|midweek|2m\\w*r\\w*',
].join('|');
const TIME_WORD = [
  '\\d\\d?[.:]\\d\\d|\\d\\d?(?:ish| ?(?:h|uhr|[ap]m))|(?<!s )\\d\\d? ?[-–] ?\\d\\d?',
  `(?:eod|noon|dawn|dusk|sunrise|sunset|lunch ?time|bed ?time|${PART})${CLOSES}`,
].join('|');
const NAMED_THING = '(?<!\\b(?:the|an?|my|for|with|to|from|of) )';

/** What the words that are left could have meant. Where something was assumed, any of them may prove that wrong. */
function findCalendarWords(dates: TaskDates | null): string {
  const day = dates?.isDayAssumed ? DAY_WORD : `${NAMED_THING}(?:${DAY_WORD})${CLOSES}`;
  return dates?.isTimeAssumed ? `${day}|${TIME_WORD}` : day;
}

/** Ends what is said of words that a model may have used. */
export const IN_TITLE = 'stays in the title.';

/** A sentence for each phrase in a title that says when, and has set nothing. */
export function explainUnreadPhrases(title: string, otherWords: string, dates: TaskDates | null): string[] {
  const unread = [...UNREAD];
  if (dates?.repeat) unread.push([EXCEPTION, 'A task cannot repeat like this']);
  else if (dates) unread.push([`^${OFTEN}|${OFTEN}${CLOSES}`, 'The task is due once']);
  const quotes = unread.flatMap(([pattern, reason]) => {
    const [phrase] = new RegExp(`\\b(?:${pattern})\\b`, 'i').exec(title) ?? [];
    return phrase ? `${reason}, so "${phrase}" ${IN_TITLE}` : [];
  });
  const words = otherWords.match(new RegExp(`(?<![\\w$€£.:])(?:${findCalendarWords(dates)})(?!\\w)`, 'gi')) ?? [];
  const missed = words.filter((word) => !quotes.some((quote) => quote.includes(word)));
  return [...quotes, ...missed.map((word) => `"${word}" was not used for the date and ${IN_TITLE}`)];
}
