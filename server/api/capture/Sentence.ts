import { WEEKDAY } from './namedDays';
import { GAP, PART, VERBATIM } from './phrases';

const WORDS_BEFORE_GAP = new RegExp(
  `(?:(?:\\b(?:(?:the )?week(?:end)? of|mid|on|at|by|for|(?:is )?due|is|on or before|before|until|till|through|from|starting|beginning|around|in the|the|and|with|it's|it is|no later than)\\s+|@ ?)|[,(-]\\s*)*${GAP}+(?: at the latest)?(?:[.!]?\\))?`,
  'giu',
);
/** "Water the plants at 7, remind me": the wish itself, not a part of the task. */
const CLOSING_WISH = new RegExp(`(?<=[${GAP},.]\\s*)(?:(?:and|please)\\s+)*remind me(?: then)?[.!]?\\s*$`, 'iu');
const THING_FROM =
  '\\b(?:photos?|pictures?|pics|videos?|recordings?|notes|slides|e-?mails?|messages?|receipts?|leftovers) from ';
/** Words that look like dates or times and are none. */
const NO_DATES = new RegExp(
  [
    `[${GAP}${VERBATIM}]+`,
    '(?:https?://|www\\.)\\S+',
    '[^\\s@]+@[a-z][^\\s@]*',
    '\\S+\\.(?:pdf|docx?|xlsx?|pptx?|csv|txt|md|zip|png|jpe?g|com|org|net|io)\\b',
    '#[\\w-]+',
    '["“][^"”]+["”]',
    '\\b(?:version |v)\\d+(?:\\.\\d+)+',
    '\\b(?:Dr|Mr|Mrs|Ms|Prof)\\.? (?:Sun|March|April|May|June|August)\\b',
    '(?<![:.])\\b\\d+ \\w+ (?:Street|St|Road|Rd|Avenue|Ave|Lane)\\b',
    // "Photos from Sunday" were taken then.
    `(?<=${THING_FROM})(?:(?:last|this) )?(?:yesterday|today|${WEEKDAY}|${PART}|week|weekend|month)\\b(?: ${PART}\\b)?(?:(?: to | and | & | ?[-–] ?)${WEEKDAY}\\b)?`,
  ].join('|'),
  'gi',
);
const INTRODUCTION =
  /^(?:please\s+)?(?:(?:(?:can|could|would|will) you (?:please )?)?remind me\s*(?:to|about|of|that)?|(?:don'?t|do not) forget(?: to)?|remember to|i (?:need|have) to|(?:add|create|set) (?:a )?(?:task|reminder)(?: to|:)|to-?do:)\s+/i;

/** A sentence from which the recognized phrases are taken one by one; what is left is the task's title. */
export class Sentence {
  /** As long as the sentence at all times. */
  text: string;
  /** The phrases that were recognized, also those that the title keeps. */
  readonly recognized: Array<{ from: number; to: number }> = [];
  private readonly verbatim: string;

  constructor(text: string) {
    const unquoted = text.replace(/^["“]([^"”]+)["”]$/, '$1');
    this.verbatim = (unquoted.match(NO_DATES) ?? []).join('');
    this.text = unquoted.replace(NO_DATES, (words) => VERBATIM.repeat(words.length));
  }

  /** The first match of a pattern, taken out of the sentence. */
  take(pattern: RegExp): RegExpExecArray | null {
    const match = pattern.exec(this.text);
    if (match) this.takeAt(match.index, match.index + match[0].length);
    return match;
  }

  takeAt(from: number, to: number): void {
    this.text = this.text.slice(0, from) + GAP.repeat(to - from) + this.text.slice(to);
  }

  /** The other words, with commas where something was recognized. */
  otherWords(): string {
    let { text } = this;
    for (const { from, to } of this.recognized) text = text.slice(0, from) + GAP.repeat(to - from) + text.slice(to);
    return text.replace(new RegExp(`[${GAP}${VERBATIM}]+`, 'gu'), ',');
  }

  toTitle(): string {
    const title = this.text
      .replace(CLOSING_WISH, '')
      .replace(WORDS_BEFORE_GAP, ' ')
      .replace(/\s+/g, ' ')
      .replace(/^[ ,.:;!-]+|[ ,.:;!-]+$/g, '')
      .replace(/ ([,.;?])/g, '$1')
      .replace(/(?<=^(?:can|could|would|will) you .*)\?$/i, '')
      .replace(INTRODUCTION, '');
    let restored = 0;
    return (title.charAt(0).toUpperCase() + title.slice(1)).replaceAll(VERBATIM, () =>
      this.verbatim.charAt(restored++),
    );
  }
}
