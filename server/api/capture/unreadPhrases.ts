import { NUMBER_WORDS } from './writeDigits';

const COUNT = String.raw`(?:\d+|an?|one|two|three|four|five|six|ten|twelve|few|half(?: an)?|other)`;
const LENGTH = String.raw`(?:\d+(?:[.,]\d+)? ?|(?:the|several|(?:a )?couple of|(?:a )?${COUNT}) )(?:minute|min|hour|hr|h|day|week|month)s?(?: and a half)?`;
const MONTHS = 'january|february|march|april|may|june|july|august|september|october|november|december';
const HOLIDAYS = "easter|christmas(?: eve)?|thanksgiving|halloween|new year(?:'?s)?(?: eve| day)?";

const UNREAD: ReadonlyArray<[pattern: string, reason: string]> = [
  [
    `(?:every|each) (?:${COUNT} ?)?(?:hour|hr|h|minute|min)s?|hourly(?=\\s*$|[,.]| from)|(?:twice|${COUNT} times) (?:daily|(?:a|per) day|(?:an|per) hour)`,
    'A task repeats once a day at most',
  ],
  [
    `(?:once|twice|${COUNT} times) (?:a|per) (?:week|month|year)|(?:every|each) (?:first|last) \\w+ of (?:the|every|each) (?:month|year)`,
    'A task cannot repeat like this',
  ],
  [
    `(?:on|at|by|before|after|until) (?:${HOLIDAYS})(?=\\s*$|[,.])|(?:before|after) (?:breakfast|lunch|dinner|work)(?=\\s*$|[,.])|${LENGTH} (?:before|after|prior to) (?:(?:the|an?|my|our|your|his|her|their|I|we|you|he|she|it|they) )?(?:${HOLIDAYS}|\\w+)`,
    'No time could be read from this',
  ],
  [
    `at half (?:\\d\\d?|${NUMBER_WORDS.join('|')})|(?:at|by|in|before|until) the (?:(?:beginning|start|middle) of|(?:first|second|third|last) (?:week|half) of) (?:the |this |next )?(?:week|month|year|${MONTHS})`,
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
