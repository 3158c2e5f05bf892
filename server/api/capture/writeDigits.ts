import { DAY } from './taskRepeats';

export const NUMBER_WORDS = 'one two three four five six seven eight nine ten eleven twelve'.split(' ');

const MINUTES = new Map(
  Object.entries({ fifteen: 15, twenty: 20, thirty: 30, 'forty-five': 45, forty: 40, fifty: 50 }),
);
const MINUTE_WORDS = [...MINUTES.keys()].join('|');

/** A count in digits or words, as a pattern. */
export const COUNT = `\\d+|${NUMBER_WORDS.join('|')}|${MINUTE_WORDS}`;
export function readCount(text: string): number {
  const word = text.toLowerCase();
  return Number(word) || (MINUTES.get(word) ?? NUMBER_WORDS.indexOf(word) + 1);
}

const TIME = new RegExp(
  [
    `(?<=\\b(?:at|at about|by|around|before|after|half past|quarter (?:past|to)|at (?:five|ten|twenty) (?:past|to)|until|till) )(${NUMBER_WORDS.join('|')})(?: (${MINUTE_WORDS}))?`,
    "(?:(?= [ap]\\.?m\\b| o'clock| tonight\\b| in the (?:morning|afternoon|evening))",
    // "Cut the price by ten" names no time, and its words stay.
    `|(?<!\\bby \\w+)(?= (?:on )?(?:today|tomorrow|${DAY})\\b|$|[,.]))`,
  ].join(''),
  'i',
);
const MINUTE_COUNT = new RegExp(`(?<=\\bin )(?:${MINUTE_WORDS})(?= min)`, 'i');
const FIRST_OF_MONTH =
  /(?<=\b(?:every|each|(?:on|by|before|until) the) )first(?=$|[,.](?! second)| at \d| of (?:the|every|each) month\b)|\bfirst(?= of next month\b(?!['’]))/i;

/** "At five thirty", "in twenty minutes" and "on the first" in digits, which the date parser needs. */
export const writeDigits = (text: string): string =>
  text
    .replace(TIME, (_, hour: string, minutes?: string) => {
      const time = String(NUMBER_WORDS.indexOf(hour.toLowerCase()) + 1);
      return minutes ? `${time}:${MINUTES.get(minutes.toLowerCase())}` : time;
    })
    .replace(MINUTE_COUNT, (word) => String(MINUTES.get(word.toLowerCase())))
    .replace(FIRST_OF_MONTH, '1st');
