import { SEVERAL_DATES } from './taskRepeats';

/** Stands where words were taken, so that the positions of the others stay the same. */
const GAP = '\u{E000}';
const WORDS_BEFORE_GAP = new RegExp(
  `(?:\\b(?:on|at|by|for|(?:is )?due|before|until|till|from|starting|around|in the|the|this|and|with|it's|it is)\\s+|[,(-]\\s*)*${GAP}+(?:[.!]?\\))?`,
  'giu',
);
/** "Water the plants at 7, remind me": the wish itself, not a part of the task. */
const CLOSING_WISH = new RegExp(`(?<=[${GAP},.]\\s*)(?:(?:and|please)\\s+)*remind me(?: then)?[.!]?\\s*$`, 'iu');
/** Stands for words that look like dates or times and are none; they come back unchanged in the title. */
const VERBATIM_MARK = '\u{E001}';
const VERBATIM = new RegExp(
  [
    /(?:https?:\/\/|www\.)\S+/,
    /\S+@\S+/,
    /\S+\.(?:pdf|docx?|xlsx?|pptx?|csv|txt|md|zip|png|jpe?g)\b/,
    /#[\w-]+/,
    /["“][^"”]+["”]/,
    /\b(?:[Vv]ersion |v)\d+(?:\.\d+)+/,
    /\b(?:Dr|Mr|Mrs|Ms|Prof)\.? (?:Sun|March|April|May|June|August)\b/,
    /(?<![:.])\b\d+ [A-Z]\w+ (?:Street|St|Road|Rd|Avenue|Ave|Lane)\b/,
    // "Read this on Friday" is about a thing, "this Friday" is a date.
    /\b[Tt]his(?= (?:today|tonight|tomorrow|every|each|next|on|by|at|in|before|until)\b)/,
    // "Chapter 10 tomorrow" is not ten o'clock.
    /(?<=[a-z] )(?<!\b(?:[Aa]t|[Bb]y|from|to|until|till|before|after|around|for|and|or) )\d\d?(?= (?:today|tonight|tomorrow)\b)/,
    // "On the 1st and 15th", before the day that was chosen from them.
    new RegExp(`\\b${SEVERAL_DATES}(?= on \\d{4}-)`),
    // "Quiz night on Friday" is no time of day.
    /(?<=[a-z]['’]? )(?<!\b(?:[Tt]his|the|[Ee]very|[Ee]ach|[Tt]omorrow|\w+day|at|by|early|late) )(?:morning|afternoon|evening|night)(?= (?:on )?(?:[Tt]oday|[Tt]omorrow|[Mm]on|[Tt]ue|[Ww]ed|[Tt]hu|[Ff]ri|[Ss]at|[Ss]un)[a-z]*\b)/,
    new RegExp(VERBATIM_MARK),
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
);
const INTRODUCTION =
  /^(?:please\s+)?(?:(?:(?:can|could|would|will) you (?:please )?)?remind me\s*(?:to|about|of|that)?|(?:don'?t|do not) forget(?: to)?|remember to|i (?:need|have) to|(?:add|create|set) (?:a )?(?:task|reminder)(?: to|:)|to-?do:)\s+/i;

/** A sentence from which the recognized phrases are taken one by one; what is left is the task's title. */
export class Sentence {
  text: string;
  private readonly verbatim: readonly string[];

  constructor(text: string) {
    const unquoted = text.replace(/^["“]([^"”]+)["”]$/, '$1');
    this.verbatim = unquoted.match(VERBATIM) ?? [];
    this.text = unquoted.replace(VERBATIM, VERBATIM_MARK);
  }

  /** The first match of a pattern, taken out of the sentence. */
  take(pattern: RegExp): RegExpExecArray | null {
    const match = pattern.exec(this.text);
    if (match) this.takeAt(match.index, match[0].length);
    return match;
  }

  takeAt(index: number, length: number): void {
    this.text = this.text.slice(0, index) + GAP.repeat(length) + this.text.slice(index + length);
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
    const verbatim = [...this.verbatim];
    return (title.charAt(0).toUpperCase() + title.slice(1)).replaceAll(VERBATIM_MARK, () => verbatim.shift() ?? '');
  }
}
