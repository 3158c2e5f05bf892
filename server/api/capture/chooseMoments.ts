import { hasTime, type Moment } from './findMoments';
import { NUMBER_WORD } from './namedDays';
import { EXCEPTION } from './phrases';
import type { Sentence } from './Sentence';

/** A moment together with the words around it. */
export interface Find extends Moment {
  text: string;
  before: string;
  after: string;
}

/** No longer piece around a moment matters, and a long one would only take time. */
const NEARBY = 60;
export const inContext = (moment: Moment, text: string): Find => ({
  ...moment,
  text: text.slice(moment.from, moment.to),
  before: text.slice(Math.max(0, moment.from - NEARBY), moment.from),
  after: text.slice(moment.to, moment.to + NEARBY),
});

const UNIT = '(?:minute|min|hour|hr|day|week|month)s?';
const COUNTS_FROM = new RegExp(
  `\\b(?:(?:beginning|start|middle) of|last|past|${UNIT} (?:before|after|prior to)|every (?:\\w+ )?${UNIT} (?:until|till)) (?:the )?$`,
  'i',
);
const IN_EXCEPTION = new RegExp(`\\b${EXCEPTION}$`, 'i');
/** Whether a moment tells when the task is due, unlike "Friday's notes", "last Friday" or "two days before Friday". */
export const isAboutTheTask = ({ before, after }: Find) =>
  !/^['’]s\b/.test(after) && !COUNTS_FROM.test(before) && !IN_EXCEPTION.test(before);

const MOVE_TO = /\b(?:move|postpone|push|reschedule)\b.* to $/i;
/** "On Saturday" says when more surely than the "Sunday" of "a Sunday roast". */
const isIntroduced = ({ text, before }: Find) =>
  /^(?:on|today|tonight|tomorrow)\b/i.test(text) ||
  /\b(?:on|by|due|before|until)\s+$/i.test(before) ||
  MOVE_TO.test(before);

/** Whether a moment is one of a list, as in "8am and 8pm". Only one can be used, so the whole list stays in the title. */
function isListed(find: Find, finds: readonly Find[], text: string): boolean {
  const index = finds.indexOf(find);
  const isListBetween = (first?: Find, second?: Find) =>
    first && second && /^(?:,? (?:and|or)| &) $/i.test(text.slice(first.to, second.from));
  return Boolean(
    find.isList ||
      /\d(?:st|nd|rd|th) (?:and|or|&) (?:the )?$/i.test(find.before) ||
      /^ (?:and|or|&) (?:the )?\d/i.test(find.after) ||
      isListBetween(finds[index - 1], find) ||
      isListBetween(find, finds[index + 1]),
  );
}

const WORD_AFTER_DATE =
  /^ (?!(?:on|at|in|by|before|after|from|to|until|till|for|and|or|with|this|next|today|tonight|tomorrow)\b)[a-z]/i;
const AFTER = /\b(?:(?:right|just|shortly|soon|any ?time|some ?time) )?after $/i;

/**
 * Whether a moment tells one thing from others, as in "the 3pm meeting" or "notes for Monday lunch", or follows a first
 * "after", as in "after 5pm call Bo". The title makes no sense without it.
 */
function isDescription({ text, before, after, from, isDescription: isNeeded }: Find): boolean {
  if (isNeeded || /\b(?:casual|taco) $/i.test(before)) return true;
  // "Saturday Night Live"
  if (/^[A-Z][a-z]+day (?:Morning|Afternoon|Evening|Night)$/.test(text) && /^ [A-Z]/.test(after)) return true;
  if (AFTER.exec(before)?.index === 0 && from <= NEARBY) return WORD_AFTER_DATE.test(after);
  return (
    /^(?:\d|\w+day\b)/i.test(text) &&
    /\b(?:the|my|our|your|his|her|their|for) $/i.test(before) &&
    WORD_AFTER_DATE.test(after)
  );
}

/** Takes a moment along with the "to" of "move it to Friday" or the "after" of "after 5pm". */
function takeFind(sentence: Sentence, { from, to, before, after, text }: Find): void {
  const canFollowAfter = new RegExp(`^(?:\\d|noon|midnight|${NUMBER_WORD})`, 'i').test(text);
  const lead = MOVE_TO.test(before)
    ? 'to '
    : canFollowAfter && !WORD_AFTER_DATE.test(after)
      ? (AFTER.exec(before)?.[0] ?? '')
      : '';
  sentence.takeAt(from - lead.length, to);
}

const UNTIL = /\b(?:until|till|through|ending)(?: on)?(?: the)? $/i;
const STARTING = /\b(?:starting|beginning|from|as of)(?: on)?(?: the)? $/i;

/** The moments that say when a task is due. Of a series, two more can say when it begins and ends. */
export interface Choice {
  day: Find | undefined;
  time: Find | undefined;
  start: Find | undefined;
  end: Find | undefined;
}

export function chooseMoments(finds: readonly Find[], isSeries: boolean): Choice {
  const withDay = finds.filter(({ day }) => day !== undefined);
  const end = isSeries ? withDay.find(({ before }) => UNTIL.test(before)) : undefined;
  const start = isSeries ? withDay.find(({ before }) => STARTING.test(before)) : undefined;
  const days = withDay.filter((find) => find !== end && find !== start);
  const introduced = days.find(isIntroduced);
  const time = [introduced, ...finds].find((find) => find && hasTime(find)) ?? finds.find(({ part }) => part);
  const named = introduced ?? days.find((find) => find === time) ?? days[0];
  // "In an hour" and "Friday at 5pm" have a day of their own, which no other may replace.
  const hasOwnDay = time && days.includes(time) && time.day !== named?.day;
  return { day: hasOwnDay ? time : named, time, start, end };
}

/** Takes the chosen moments, unless the title needs their words. Says so when others were passed over. */
export function takeChosen(sentence: Sentence, finds: readonly Find[], choice: Choice, guesses: string[]): void {
  const { text } = sentence;
  sentence.recognized.push(...finds);
  const used = finds.filter((find) => Object.values(choice).includes(find));
  const listed = used.filter((find) => isListed(find, finds, text));
  for (const find of used) if (!listed.includes(find) && !isDescription(find)) takeFind(sentence, find);
  const chosen = choice.day ?? choice.time;
  if (chosen && (used.length < finds.length || listed.some(({ isList }) => !isList))) {
    guesses.push(`Several dates were named; "${chosen.text}" is used.`);
  }
}
