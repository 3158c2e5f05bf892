import { COUNT, MONTH, NUMBER_WORD, WEEKDAY } from './namedDays';

const UNIT = '(?:minute|min|hour|hr|h|day|week|month)s?';
const LENGTH = String.raw`(?:\d+(?:[.,]\d+)? ?|(?:the|several|${COUNT}) )${UNIT}(?: and a half)?`;
const HOLIDAY =
  "easter|thanksgiving|christmas|new year(?:['’]?s)?|\\w+['’]s day|(?:my|his|her|their|\\w+['’]s) birthday";
const TIME_OF_DAY = 'breakfast|lunch(?:time)?|dinner|work|dawn|sunrise|sunset|dusk|bed(?:time)?';
const PERIOD = `(?:(?:the|this|next) )?(?:week|month|year|${MONTH})`;
const CLOSES = '(?=\\s*$|[,.])';

const UNREAD: ReadonlyArray<[pattern: string, reason: string]> = [
  [
    `(?:every|each) (?:(?:${COUNT}|other) ?)?(?:hour|hr|h|minute|min)s?|hourly(?=\\s*$|[,.]| from)|(?:twice|${COUNT} times) (?:daily|(?:a|per) day|(?:an|per) hour)`,
    'A task repeats once a day at most',
  ],
  [
    `(?:once|twice|${COUNT} times) (?:a|per) (?:week|month|year)|(?:every|each) (?:(?:first|last) \\w+ of (?:the|every|each) (?:month|year)|spring|summer|autumn|fall|winter|half year)`,
    'A task cannot repeat like this',
  ],
  [
    [
      `(?:on|at|by|before|after|until|around) (?:${HOLIDAY}|${TIME_OF_DAY})${CLOSES}`,
      `${LENGTH} (?:before|after|prior to) (?:(?:the|an?|my|our|your|his|her|their|I|we|you|he|she|it|they) )?(?:${HOLIDAY}|\\w+)`,
      `at half (?:\\d\\d?|${NUMBER_WORD})|(?:at|around|by) (?:\\d\\d?(?:ish|[ap]|:[6-9]\\d)|2[4-9]:\\d\\d|1[3-9] ?[ap]m)`,
      `(?:(?:at|by|in|before|until) )?(?:the )?(?:beginning|start|middle|end|(?:first|second|third|last) (?:week|half)) of ${PERIOD}`,
      `(?:mid|early|late)[- ](?:${MONTH}|${PERIOD})${CLOSES}|in (?:20\\d\\d|${COUNT} (?:business|working) days)`,
      `(?:on |by )?(?:${MONTH} \\d\\d?|\\d\\d? ${MONTH}|\\d\\d?/\\d\\d?)${CLOSES}|(?:week|month|${WEEKDAY}) after next|${COUNT} ${WEEKDAY}s from now`,
    ].join('|'),
    'No time could be read from this',
  ],
];

/** A sentence for each phrase in a title that says when, and has set nothing. */
export function explainUnreadPhrases(title: string): string[] {
  return UNREAD.flatMap(([pattern, reason]) => {
    const [phrase] = new RegExp(`\\b(?:${pattern})\\b`, 'i').exec(title) ?? [];
    return phrase ? `${reason}, so "${phrase}" stays in the title.` : [];
  });
}
