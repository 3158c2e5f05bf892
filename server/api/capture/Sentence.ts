/** Stands where words were taken, so that the positions of the others stay the same. */
const GAP = '\u{E000}';
const WORDS_BEFORE_GAP = new RegExp(
  `(?:\\b(?:on|at|by|for|due|before|until|till|from|starting|around|in the|the|this|and|with|it's|it is)\\s+|[,(-]\\s*)*${GAP}+\\)?`,
  'giu',
);
const INTRODUCTION =
  /^(?:please\s+)?(?:remind me\s*(?:to|about|of|that)?|(?:don'?t|do not) forget(?: to)?|remember to|i (?:need|have) to|(?:add|create) (?:a )?(?:task|reminder)(?: to|:)|to-?do:)\s+/i;

/** A sentence from which the recognized phrases are taken one by one; what is left is the task's title. */
export class Sentence {
  constructor(public text: string) {}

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
      .replace(WORDS_BEFORE_GAP, ' ')
      .replace(/\s+/g, ' ')
      .replace(/^[ ,.:;!-]+|[ ,.:;!-]+$/g, '')
      .replace(/ ([,.;])/g, '$1')
      .replace(INTRODUCTION, '');
    return title.charAt(0).toUpperCase() + title.slice(1);
  }
}
